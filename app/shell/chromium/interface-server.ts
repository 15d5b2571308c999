import { readFile } from 'node:fs/promises';
import { extname, join, normalize } from 'node:path';
import type { InterfaceSource } from '../window';

/** A name that needs no port and no certificate: the browser never asks the network for it. */
export const INTERFACE_ORIGIN = 'https://app.vostrel.localhost';

const TYPES: Record<string, string> = {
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

export interface InterfaceAnswer {
  status: number;
  headers: Record<string, string>;
  body: Buffer;
}

/** The page's own rules, with the shell's loopback listener let through. */
export function admitSources(policy: string, sources: string): string {
  const directives = policy.split(';').map((directive) => directive.trim());
  const findDirective = (name: string) =>
    directives.find((directive) => directive.split(/\s/, 1)[0] === name)?.slice(name.length);
  const connections = findDirective('connect-src') ?? findDirective('default-src');
  if (connections === undefined) return policy;
  const admitted = connections.trim() === "'none'" ? '' : connections;
  return [
    ...directives.filter((directive) => directive !== '' && !/^connect-src(\s|$)/.test(directive)),
    `connect-src${admitted} ${sources}`,
  ].join('; ');
}

/** Answers the interface's addresses from its files. */
export class InterfaceServer {
  private source: InterfaceSource | null = null;
  /** By their paths; each is good for one answer. */
  private readonly readAhead = new Map<string, Promise<Buffer | null>>();

  constructor(private readonly extraSources: () => Promise<string>) {}

  serve(source: InterfaceSource): void {
    this.source = source;
    void this.readFirstFiles(source.folder);
  }

  async answer(url: string, isDocument: boolean): Promise<InterfaceAnswer> {
    const { source } = this;
    if (!source) return { status: 404, headers: {}, body: Buffer.from('Nothing is served yet.') };
    const path = decodeURIComponent(new URL(url).pathname);
    const script = source.scripts?.[path];
    if (script) return this.success('.js', Buffer.from(script()));

    const file = await this.read(source.folder, path);
    if (file) return this.success(extname(path), file);
    // Routes are paths of the one page; a picture or script that is missing is just that.
    const index = isDocument ? await this.read(source.folder, '/index.html') : null;
    if (index) return this.success('.html', index);
    return { status: 404, headers: {}, body: Buffer.from('There is no such file.') };
  }

  private async read(folder: string, path: string): Promise<Buffer | null> {
    // Made absolute first, so that ".." ends at the folder itself.
    const relative = normalize(`/${path}`);
    if (relative.includes('\0') || relative.endsWith('/')) return null;
    const known = this.readAhead.get(path);
    this.readAhead.delete(path);
    return known ?? readFile(join(folder, relative)).catch(() => null);
  }

  /** The first document and what it names are asked for when the computer is busiest. */
  private async readFirstFiles(folder: string): Promise<void> {
    const index = this.read(folder, '/index.html');
    this.readAhead.set('/index.html', index);
    for (const [, path = ''] of String(await index).matchAll(/ (?:src|href)="(\/[^"]+)"/g)) {
      this.readAhead.set(path, this.read(folder, path));
    }
  }

  private async success(extension: string, body: Buffer): Promise<InterfaceAnswer> {
    const policy = this.source?.contentSecurityPolicy;
    return {
      status: 200,
      headers: {
        'Content-Type': TYPES[extension.toLowerCase()] ?? 'application/octet-stream',
        'Cache-Control': 'no-cache',
        'X-Content-Type-Options': 'nosniff',
        ...(policy &&
          extension === '.html' && {
            'Content-Security-Policy': admitSources(policy, await this.extraSources()),
          }),
      },
      body,
    };
  }
}
