import json,sys,collections
p=json.load(open('/tmp/rooms/me/sale.cpuprofile'))
n={x['id']:x for x in p['nodes']}
dt=p['timeDeltas'];self=collections.Counter()
for s,d in zip(p['samples'],dt): self[s]+=d
agg=collections.Counter();tot=sum(self.values())
for i,v in self.items():
  c=n[i]['callFrame'];agg[(c['functionName'],c['url'].split('/')[-1],c['lineNumber']+1)]+=v
for k,v in agg.most_common(45): print(f"{v/500:8.1f} us {100*v/tot:5.1f}%",k)
print(tot/500)
