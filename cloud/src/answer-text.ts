/**
 * The text of an answer, or null where it is longer than any honest one. What is counted is what comes out of its packing:
 * a few kilobytes can hold more than the PC's memory does.
 */
export const answerText = async ({ body }: Response, mostBytes: number): Promise<string | null> => {
  const decoder = new TextDecoder()
  let text = ''
  let bytes = 0
  for await (const chunk of body ?? []) {
    bytes += chunk.length
    if (bytes > mostBytes) return null
    text += decoder.decode(chunk, { stream: true })
  }
  return text + decoder.decode()
}
