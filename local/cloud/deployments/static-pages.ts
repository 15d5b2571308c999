import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, relative, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { getMimeType } from 'hono/utils/mime';
import { HIDDEN_PATH, type VisitorAccessRules } from './private-files';

/** Returns the path of the requested file, or null if the address is invalid. */
const getRequestedPath = (request: IncomingMessage): string | null => {
  try {
    // If an address begins with two slashes, the URL parser takes the next part for a host name.
    const address = (request.url ?? '/').replace(/^[/\\]+/, '/');
    const path = decodeURIComponent(new URL(address, 'http://site').pathname);
    return path.includes('\0') ? null : path;
  } catch {
    return null;
  }
};

interface PageFile {
  path: string;
  size: number;
  modified: Date;
}

async function findFileAt(pagesFolder: string, path: string): Promise<PageFile | null> {
  try {
    const root = await realpath(pagesFolder);
    const file = await realpath(join(root, path));
    // Refuses files outside of the folder. A symbolic link in the project could lead to any file on this computer.
    if (file !== root && !file.startsWith(root + sep)) return null;
    const status = await stat(file);
    return status.isFile() ? { path: file, size: status.size, modified: status.mtime } : null;
  } catch {
    return null;
  }
}

/**
 * Finds the file for an address. Single-page apps also use addresses that have no file of their own. For these
 * addresses, returns the app's index page.
 */
async function findFile(pagesFolder: string, path: string, wantsPage: boolean) {
  const candidates = path.endsWith('/') ? [`${path}index.html`] : [path, `${path}.html`];
  for (const candidate of candidates) {
    const file = await findFileAt(pagesFolder, candidate);
    if (file) return { file, status: 200 };
  }
  if (!wantsPage || extname(path) !== '') return null;
  const notFoundPage = await findFileAt(pagesFolder, '404.html');
  if (notFoundPage) return { file: notFoundPage, status: 404 };
  const firstPage = await findFileAt(pagesFolder, 'index.html');
  return firstPage && { file: firstPage, status: 200 };
}

/** Parses the `Range` header, with which media players request a part of a file. */
function parseRange(header: string | undefined, size: number) {
  const { from, to } = /^bytes=(?<from>\d*)-(?<to>\d*)$/.exec(header ?? '')?.groups ?? {};
  if (!from && !to) return null;
  const lastByte = size - 1;
  // “bytes=-500” requests the last 500 bytes.
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), lastByte) : lastByte;
  return start <= end ? { start, end } : null;
}

function sendText(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' });
  response.end(`${text}\n`);
}

/** Responds to a request with a file from the published app's folder of static pages. */
export async function respondWithFile(
  pagesFolder: string,
  { isPrivate }: Pick<VisitorAccessRules, 'isPrivate'>,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (request.method !== 'GET' && request.method !== 'HEAD') {
    sendText(response, 405, 'This app has only pages to read.');
    return;
  }
  const path = getRequestedPath(request);
  if (path === null || HIDDEN_PATH.test(path)) {
    sendText(response, 404, 'Not found.');
    return;
  }
  const folderPage = path.endsWith('/')
    ? null
    : await findFileAt(pagesFolder, `${path}/index.html`);
  if (folderPage) {
    // Adds a slash at the end, so that relative links in the page work. Removes extra slashes at the beginning, because
    // browsers would take the next part of the path for a host name.
    const redirectPath = encodeURI(path.replace(/^\/+/, '/'));
    response.writeHead(301, { Location: `${redirectPath}/` }).end();
    return;
  }
  const wantsPage = (request.headers.accept ?? '').includes('text/html');
  const pageFile = await findFile(pagesFolder, path, wantsPage);
  const filePath = pageFile && relative(await realpath(pagesFolder), pageFile.file.path);
  if (!filePath || (await isPrivate(filePath))) {
    sendText(response, 404, 'Not found.');
    return;
  }
  const { file, status } = pageFile;
  const tag = `"${file.size.toString(36)}-${file.modified.getTime().toString(36)}"`;
  const headers = {
    'Content-Type': getMimeType(file.path) ?? 'application/octet-stream',
    'Cache-Control': 'no-cache',
    'Accept-Ranges': 'bytes',
    ETag: tag,
  };
  if (status === 200 && request.headers['if-none-match'] === tag) {
    response.writeHead(304, headers).end();
    return;
  }
  const range = status === 200 ? parseRange(request.headers.range, file.size) : null;
  const length = range ? range.end - range.start + 1 : file.size;
  response.writeHead(range ? 206 : status, {
    ...headers,
    'Content-Length': length,
    ...(range && { 'Content-Range': `bytes ${range.start}-${range.end}/${file.size}` }),
  });
  if (request.method === 'HEAD' || length === 0) response.end();
  else await pipeline(createReadStream(file.path, range ?? {}), response);
}
