import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { createFakeDesktopShell } from '../../../../shell/fake';
import { BrowserWorkspaceService } from '../browser-workspace-service';
import { createBrowserToolDefinitions } from './tool-definitions';

let folder: string;
let service: BrowserWorkspaceService;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'browser-tools-'));
  await mkdir(join(folder, 'shop'));
  const { images, sessions, dialogs } = createFakeDesktopShell();
  service = new BrowserWorkspaceService({
    userDataPath: folder,
    images,
    sessions,
    dialogs,
    mainWindow: () => undefined,
    send: () => {},
    readPageTools: async () => '',
    isMadeForConversation: () => false,
  });
});
afterEach(async () => {
  await service.dispose();
  await rm(folder, { recursive: true });
});

const shop = () => join(folder, 'shop');
const openChat = (conversationId: string) =>
  service.conversations.resolveForConversation({ conversationId, projectPath: shop() });

/** Calls a tool as the agent of a chat and returns the result. */
async function call(chat: string, tool: string, input: object = {}, path: string | null = shop()) {
  const args = { conversation_id: chat, ...input };
  const request = ToolRequest.fromJSON({ toolCallId: 't', [tool]: args });
  const { signal } = new AbortController();
  const result = await service.tools.execute(request, path ?? undefined, signal);
  return Object.values(result?.outcome ?? {})[1] as Record<string, unknown>;
}

it('agents don’t change the active tab if the user has another chat open', async () => {
  const { workspaceId } = await openChat('seen');
  await service.tabs.createTab(workspaceId, 'https://seen.example/');
  const before = await service.getState(workspaceId);
  const { tabId, activeTabId } = await call('unseen', 'browser_tab_create', {
    url: 'https://unseen.example',
  });
  expect(activeTabId).toBe(tabId);
  expect(await call('unseen', 'browser_status')).toMatchObject({
    state: { currentUrl: 'https://unseen.example/' },
  });
  const background = { url: 'https://behind.example', activate: false };
  expect(await call('unseen', 'browser_tab_create', background)).toMatchObject({ activeTabId });
  await call('unseen', 'browser_close');
  const { activeTabId: seen, browserOpenRevision } = before ?? {};
  expect(await service.getState(workspaceId)).toMatchObject({
    activeTabId: seen,
    browserOpenRevision,
    visible: true,
  });

  await call('seen', 'browser_tab_close', { tab_id: seen });
  expect((await service.getState(workspaceId))?.activeTabId).toBeNull();
});

it('browser tools return an error without a browser, a tab or a valid URL', async () => {
  expect(await call('new', 'browser_set_viewport', { width: 390 }, null)).toMatchObject({
    success: false,
    width: 390,
    error: { code: 'browser_context_unavailable' },
    state: { conversationId: 'new' },
  });
  expect(await call('new', 'browser_tab_list', {}, null)).toMatchObject({
    success: true,
    tabs: [],
  });
  expect(await call('new', 'browser_click', { tab_id: 'gone' })).toMatchObject({
    code: 'browser_tab_not_found',
  });
  expect(await call('new', 'browser_tab_close', { tab_id: 'gone' })).toMatchObject({
    error: { code: 'browser_tab_not_found' },
  });
  expect(await call('new', 'browser_navigate', { url: 'ftp://a.example' })).toMatchObject({
    navigated: false,
    error: { code: 'unsupported_scheme' },
  });
  expect(await call('new', 'google_drive_list')).toBeUndefined();
});

it('agents get a description of every browser tool', async () => {
  const definitions = createBrowserToolDefinitions();
  expect(definitions).toHaveLength(16);
  for (const { name, description, input_schema } of definitions) {
    const { params } = ToolRequest.fromJSON({ toolCallId: 't', [name]: {} });
    expect(params?.$case, name).toMatch(/^browser/);
    const isOfPage = !/^browser_(close|tab_)/.test(name);
    expect(description.includes('Pass tab_id'), name).toBe(isOfPage);
    const takesTab = isOfPage || /tab_(activate|close)$/.test(name);
    expect('tab_id' in input_schema.properties, name).toBe(takesTab);
  }
});
