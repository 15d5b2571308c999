import { readFile } from 'node:fs/promises';
import { extname, join, normalize } from 'node:path';
import type { InterfaceSource } from '../window';

/**
 * The origin of the application's user interface. It needs no port and no certificate, because requests to it are
 * answered before they reach the network.
 */
export const INTERFACE_ORIGIN = 'https://app.vostrel.localhost';

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

export interface InterfaceResponse {
  status: number;
  headers: Record<string, string>;
  body: Buffer;
}

/**
 * Adds sources to the `connect-src` directive of a Content Security Policy, so that the page can reach the shell's
 * loopback server.
 */
export function addConnectSources(contentSecurityPolicy: string, sources: string): string {
  const directives = contentSecurityPolicy.split(';').map((directive) => directive.trim());
  const findDirective = (name: string) =>
    directives.find((directive) => directive.split(/\s/, 1)[0] === name)?.slice(name.length);
  const connections = findDirective('connect-src') ?? findDirective('default-src');
  if (connections === undefined) return contentSecurityPolicy;
  const existingSources = connections.trim() === "'none'" ? '' : connections;
  return [
    ...directives.filter((directive) => directive !== '' && !/^connect-src(\s|$)/.test(directive)),
    `connect-src${existingSources} ${sources}`,
  ].join('; ');
}

/** Serves the files of the application's user interface. */
export class InterfaceServer {
  private source: InterfaceSource | null = null;
  /**
   * Files that were read in advance, by their paths. Each is used for one response only, so that a reload gets the
   * current file.
   */
  private readonly readAhead = new Map<string, Promise<Buffer | null>>();

  constructor(private readonly extraSources: () => Promise<string>) {}

  serve(source: InterfaceSource): void {
    this.source = source;
    void this.readFirstFiles(source.folder);
  }

  async answer(url: string, isDocument: boolean): Promise<InterfaceResponse> {
    const { source } = this;
    if (!source)
      return { status: 404, headers: {}, body: Buffer.from('The page is not ready yet.') };
    const path = decodeURIComponent(new URL(url).pathname);
    const script = source.scripts?.[path];
    if (script) return this.success('.js', Buffer.from(script()));

    const file = await this.read(source.folder, path);
    if (file) return this.success(extname(path), file);
    // Documents at unknown paths get `index.html`, because the single-page application handles its routes itself. Other
    // missing files get status 404.
    const index = isDocument ? await this.read(source.folder, '/index.html') : null;
    if (index) return this.success('.html', index);
    return { status: 404, headers: {}, body: Buffer.from('File not found.') };
  }

  private async read(folder: string, path: string): Promise<Buffer | null> {
    // Normalizes the path as an absolute one, so that ".." can't lead out of the folder.
    const relative = normalize(`/${path}`);
    if (relative.includes('\0') || relative.endsWith('/')) return null;
    const preloaded = this.readAhead.get(path);
    this.readAhead.delete(path);
    return preloaded ?? readFile(join(folder, relative)).catch(() => null);
  }

  /** Reads the files of the first page before the browser requests them, so that the window opens faster. */
  private async readFirstFiles(folder: string): Promise<void> {
    const index = this.read(folder, '/index.html');
    this.readAhead.set('/index.html', index);
    for (const [, path = ''] of String(await index).matchAll(/ (?:src|href)="(\/[^"]+)"/g)) {
      this.readAhead.set(path, this.read(folder, path));
    }
  }

  private async success(extension: string, body: Buffer): Promise<InterfaceResponse> {
    const policy = this.source?.contentSecurityPolicy;
    return {
      status: 200,
      headers: {
        'Content-Type': CONTENT_TYPES[extension.toLowerCase()] ?? 'application/octet-stream',
        'Cache-Control': 'no-cache',
        'X-Content-Type-Options': 'nosniff',
        ...(policy &&
          extension === '.html' && {
            'Content-Security-Policy': addConnectSources(policy, await this.extraSources()),
          }),
      },
      body,
    };
  }
}
