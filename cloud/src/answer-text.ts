/**
 * The text of an answer, or null when it is longer than an honest one can be. Its length is counted after unpacking: a few
 * kilobytes can unpack to more than the PC's memory.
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
