/*
 * Makes the browser set headers on WebSocket requests by writing a small extension to a folder and
 * loading it. The entries become declarative rules in `rules.json`, which the fixed manifest
 * refers to by that name.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProtocolConnection } from '../../../../base/node/browser-protocol';

export interface SocketHeaders {
  /** Where the headers go, such as "wss://*.example.com/*". */
  address: string;
  headers: Record<string, string>;
}

const MANIFEST = {
  manifest_version: 3,
  name: 'Headers of web sockets',
  version: '1',
  permissions: ['declarativeNetRequestWithHostAccess'],
  host_permissions: ['<all_urls>'],
  declarative_net_request: {
    rule_resources: [{ id: 'sockets', enabled: true, path: 'rules.json' }],
  },
};

export function socketRules(entries: SocketHeaders[]): unknown[] {
  return entries
    .filter(({ headers }) => Object.keys(headers).length > 0)
    .map(({ address, headers }, index) => ({
      id: index + 1,
      action: {
        type: 'modifyHeaders',
        requestHeaders: Object.entries(headers).map(([header, value]) => ({
          header,
          operation: 'set',
          value,
        })),
      },
      condition: {
        urlFilter: `|${address}${address.endsWith('*') ? '' : '|'}`,
        resourceTypes: ['websocket'],
      },
    }));
}

/**
 * The debugging pipe cannot change the requests of web sockets, but the browser does it by fixed
 * rules, which it takes from an extension.
 */
export async function setSocketHeaders(
  connection: ProtocolConnection,
  folder: string,
  entries: SocketHeaders[],
): Promise<void> {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(MANIFEST));
  await writeFile(join(folder, 'rules.json'), JSON.stringify(socketRules(entries)));
  // Both files must be complete by now, because the browser reads them from this folder.
  await connection.send('Extensions.loadUnpacked', { path: folder });
}
