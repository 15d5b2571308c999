/*
 * Bundles some of the renderer's modules in memory with esbuild and evaluates the result in a
 * page, so that tests can reach the app's own clients from there.
 */
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';

/**
 * The paths are relative to `app/renderer`, which `resolveDir` sets below.
 */
const EXPORTS = `
  export { cloudApi } from './services/cloud/cloud-api';
  export { hostOperationClient } from './services/cloud/host-operations/host-operation-client';
  export { conversationTransportPool } from './services/realtime/conversation-transport-pool';
  export { userRealtimeChannel } from './services/realtime/user-realtime-channel';
  export { AttachmentDrafts } from './attachments/attachment-drafts';
  export { openChat, readTranscriptRows, shown } from './conversation/thread/chat-page-fixture';
`;

/**
 * Loads the modules in `EXPORTS` into a signed-in page as the variable `clients`, so that tests can call them directly.
 */
export async function loadClients(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Account menu' }).waitFor();
  const { outputFiles } = await build({
    stdin: { contents: EXPORTS, resolveDir: join(import.meta.dirname, '../app/renderer') },
    define: { 'process.env.NODE_ENV': '"production"' },
    jsx: 'automatic',
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'clients',
  });
  // Assigns the bundle's variable to `globalThis` explicitly, so that later `evaluate` calls find
  // it. Reloading the page discards it, and the modules have to be loaded again.
  await page.evaluate(`${outputFiles[0]?.text}; globalThis.clients = clients;`);
}
