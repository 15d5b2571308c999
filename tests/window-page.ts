import { once } from 'node:events';
import { mkdtemp, readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import type { Page } from 'playwright-core';
import {
  createScriptThatDefinesWindowSettings,
  WINDOW_SETTINGS_PATH,
} from '../app/shared/window-settings';
import { SETTING } from '../base/common/setting-names';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { startCloudService } from '../local/cloud/cloud-service';
import { connectSimulatedAgentRuntime } from '../local/cloud/test-clients';
import type { OpenTurn } from '../local/runtime-link';
import { openBrowser } from './browser';
import { STEP_TIMEOUT_MS } from './step-timeout';

type Profile = 'host' | 'collaborator';
type Call = <Answer = unknown>(method: string, path: string, body?: unknown) => Promise<Answer>;

const builtWindow = join(import.meta.dirname, '../dist/release/renderer');
const MEDIA_TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

/** Serves the built window like the application does, with settings that contain the address of the cloud service. */
async function serveWindow() {
  let settings = '';
  const server = createServer(async ({ url = '/' }, response) => {
    const path = new URL(url, 'http://window').pathname;
    const type = MEDIA_TYPES[extname(path)];
    response.setHeader('Content-Type', type ?? 'text/html');
    if (path === WINDOW_SETTINGS_PATH) response.end(settings);
    else response.end(await readFile(join(builtWindow, type ? path : 'index.html')));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    pointTo(serviceAddress: string) {
      const websocketUrl = serviceAddress.replace('http', 'ws');
      settings = createScriptThatDefinesWindowSettings({
        [SETTING.apiUrl]: serviceAddress,
        [SETTING.websocketUrl]: websocketUrl,
        [SETTING.centrifugoWebsocketUrl]: `${websocketUrl}/connection/websocket`,
      });
    },
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}

async function signIn(address: string, profile: Profile) {
  const answer = await fetch(`${address}/auth/dev-login`, {
    method: 'POST',
    body: JSON.stringify({ profile }),
  });
  return (await answer.json()) as { access_token: string; refresh_token: string };
}

export interface WindowPage {
  page: Page;
  /** Sends a request to the cloud service with an access token of the user `host`. */
  call: Call;
  /** Creates a chat in a new project whose folder is on the computer of this agent runtime. */
  createProjectChat(originRuntimeId: string): Promise<string>;
  /** Returns the prompts that the cloud service has stored for a chat. */
  heldPrompts(conversationId: string): Promise<string[]>;
  open(path?: string): Promise<void>;
  restartService(): Promise<void>;
  /** Connects a simulated agent runtime to the cloud service, and returns the connection. */
  linkRuntime(
    originRuntimeId: string,
    running?: OpenTurn[],
  ): ReturnType<typeof connectSimulatedAgentRuntime>;
  close(): Promise<void>;
}

/** Starts a new cloud service, signs in a user, and opens the compiled user interface in an ordinary browser. */
export async function prepareWindowPage(profile: Profile = 'host'): Promise<WindowPage> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'window-page-'));
  const window = await serveWindow();
  const startService = () =>
    startCloudService({
      dataFolder,
      runMode: 'test',
      faults: true,
      developmentOrigin: window.origin,
    });
  let service = await startService();
  const { address } = service;
  window.pointTo(address);

  const { access_token } = await signIn(address, 'host');
  const { refresh_token } = await signIn(address, profile);
  const browser = await openBrowser();
  const context = await browser.newContext({ viewport: { width: 1200, height: 800 } });
  context.setDefaultTimeout(STEP_TIMEOUT_MS);
  await context.addCookies([
    {
      name: 'vostrel_refresh',
      value: refresh_token,
      domain: '127.0.0.1',
      path: '/auth',
      httpOnly: true,
      sameSite: 'Strict',
    },
  ]);
  const page = await context.newPage();
  const call: Call = async <Answer>(method: string, path: string, body?: unknown) => {
    const response = await fetch(address + path, {
      method,
      headers: { Authorization: `Bearer ${access_token}` },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`${path}: ${response.status} ${text}`);
    return (text ? JSON.parse(text) : null) as Answer;
  };
  return {
    page,
    call,
    async createProjectChat(originRuntimeId) {
      const project = await call<{ id: string; checkout_binding_id: string }>('POST', '/projects', {
        name: 'Shop',
        checkout: {
          device_id: 'desk',
          local_path: '/shop',
          realpath_key: 'path:/shop',
          git_remote_fingerprint: 'none',
          git_root_fingerprint: 'none',
          checkout_kind: 'primary',
          origin_runtime_id: originRuntimeId,
        },
      });
      const { id } = await call<{ id: string }>('POST', '/chat/conversations', {
        project_id: project.id,
        checkout_binding_id: project.checkout_binding_id,
      });
      return id;
    },
    async heldPrompts(conversationId) {
      const path = `/agents/conversation-actors/${conversationId}/projection?limit=50`;
      const { commands } = await call<{ commands: { command: { content: string } }[] }>(
        'GET',
        path,
      );
      return commands.map(({ command }) => command.content);
    },
    async open(path = '/') {
      await page.goto(window.origin + path);
    },
    linkRuntime: (originRuntimeId, running) =>
      connectSimulatedAgentRuntime(address, access_token, originRuntimeId, running),
    async restartService() {
      await service.close();
      service = await startService();
    },
    async close() {
      await browser.close();
      await service.close();
      window.close();
      await removeFolderWithRetries(dataFolder);
    },
  };
}
