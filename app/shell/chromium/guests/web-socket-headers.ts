import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProtocolConnection } from '../../../../base/node/browser-protocol';

export interface WebSocketHeaders {
  /** The URL pattern of the WebSocket requests to which `headers` are added, such as "wss://*.example.com/*". */
  address: string;
  headers: Record<string, string>;
}

const MANIFEST = {
  manifest_version: 3,
  name: 'WebSocket headers',
  version: '1',
  permissions: ['declarativeNetRequestWithHostAccess'],
  host_permissions: ['<all_urls>'],
  declarative_net_request: {
    rule_resources: [{ id: 'sockets', enabled: true, path: 'rules.json' }],
  },
};

/** Creates the rules that make a browser extension set the headers of WebSocket requests. */
export function createWebSocketHeaderRules(entries: WebSocketHeaders[]): unknown[] {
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
 * Sets the headers that a browser sends with its WebSocket requests. Installs an extension in `extensionFolder` for
 * this purpose, because the debugging pipe can't change these requests.
 */
export async function installWebSocketHeaderExtension(
  browserConnection: ProtocolConnection,
  extensionFolder: string,
  headersToSet: WebSocketHeaders[],
): Promise<void> {
  await mkdir(extensionFolder, { recursive: true });
  await writeFile(join(extensionFolder, 'manifest.json'), JSON.stringify(MANIFEST));
  await writeFile(
    join(extensionFolder, 'rules.json'),
    JSON.stringify(createWebSocketHeaderRules(headersToSet)),
  );
  await browserConnection.send('Extensions.loadUnpacked', { path: extensionFolder });
}
