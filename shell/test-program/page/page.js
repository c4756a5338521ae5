document.body.dataset.firstScript = Date.now()

// Posts a message to the child and resolves with its answer; one at a time.
const port = await window.port
let answered = () => {}
port.listen(answer => answered(answer))
window.echo = message =>
  new Promise(resolve => {
    answered = resolve
    port.post(message)
  })
document.body.dataset.ready = 'yes'
