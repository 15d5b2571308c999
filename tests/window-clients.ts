import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';

const EXPORTS = `
  export { cloudApi } from './cloud/cloud-api';
  export { hostOperationClient } from './cloud/host-operations/host-operation-client';
  export { conversationTransportPool } from './realtime/conversation-transport-pool';
  export { userRealtimeChannel } from './realtime/user-realtime-channel';
`;

/** Puts the window's clients into a page as `clients`, for what no screen shows yet. */
export async function loadClients(page: Page): Promise<void> {
  const { outputFiles } = await build({
    stdin: { contents: EXPORTS, resolveDir: join(import.meta.dirname, '../app/renderer/services') },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'clients',
  });
  await page.evaluate(`${outputFiles[0]?.text}; globalThis.clients = clients;`);
}
