import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Protocol } from 'devtools-protocol/types/protocol.js'
import type { Send } from './cdp.ts'

/** The page's private address. `.invalid` never resolves: what the shell doesn't answer stays unanswered. */
export const pageOrigin = 'https://app.invalid'

const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
}

/** What the sandbox doesn't allow is what matters: new windows, the browser's own dialogs, downloads, leaving the page. */
const contentPolicy = [
  'sandbox allow-scripts allow-same-origin allow-forms',
  "default-src 'self'",
  "connect-src 'none'",
  "img-src 'self' data: blob:",
  "style-src 'self' 'unsafe-inline'",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

const readPageFile = async (folder: string, icon: string, url: URL): Promise<Buffer | null> => {
  if (url.pathname === '/favicon.ico') return readFile(icon)
  const file = path.join(folder, decodeURIComponent(url.pathname))
  return file.startsWith(folder + path.sep) ? readFile(file) : null
}

/** Answers a request of the page from its folder. Every other address is refused, and nothing reaches the network. */
export const answerPageRequest = async (
  send: Send,
  { folder, icon }: { folder: string; icon: string },
  { requestId, request, resourceType }: Protocol.Fetch.RequestPausedEvent,
): Promise<void> => {
  const url = new URL(request.url)
  if (url.origin !== pageOrigin) {
    // "Aborted" leaves the page as it is; any other reason puts the browser's error page in its place.
    const errorReason = resourceType === 'Document' ? 'Aborted' : 'BlockedByClient'
    await send('Fetch.failRequest', { requestId, errorReason })
    return
  }
  const body = await readPageFile(path.resolve(folder), icon, url).catch(() => null)
  const headers = {
    'content-type': contentTypes[path.extname(url.pathname)] ?? 'application/octet-stream',
    'content-security-policy': contentPolicy,
    'cache-control': 'no-store',
  }
  await send('Fetch.fulfillRequest', {
    requestId,
    responseCode: body ? 200 : 404,
    body: (body ?? Buffer.from('No such file')).toString('base64'),
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
  })
}
