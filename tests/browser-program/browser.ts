/** The built-in browser in a small window of its own, which only displays the guest pages of its tabs. */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { createToolRequest } from 'vostrel-sidecar-runtime/proto/desktop-tool-request';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { BrowserWorkspaceStateSnapshot } from '../../app/features/browser-workspace/contract/browser-workspace';
import { GUEST_WORLD_ID } from '../../app/features/browser-workspace/contract/page-tools';
import { setupBrowserWorkspaceIpc } from '../../app/features/browser-workspace/main/browser-workspace-channels';
import { BrowserWorkspaceService } from '../../app/features/browser-workspace/main/browser-workspace-service';
import { convertAgentArgumentsForDesktopTool } from '../../local/agent-runtime/tools/desktop-tool-arguments';
import { openShell } from '../open-shell';

/**
 * The size that is reported for the pane of each tab. Tests rely on it: without another viewport,
 * they expect a picture that is 1200 pixels wide.
 */
const PANE = { viewportWidth: 1200, viewportHeight: 800 };

export async function openBrowser(
  scriptFolder: string,
  interfaceFolder: string,
  userDataFolder: string,
) {
  const { application, channels, windows, sessions, images, dialogs } = openShell({
    name: 'Browser test',
    interfaceFolder,
    userDataFolder,
  });
  await application.whenReady();
  windows.serveInterface({
    folder: interfaceFolder,
    contentSecurityPolicy: "default-src 'self'; script-src 'self'; style-src 'self'",
  });
  const window = windows.create({
    title: 'Browser',
    width: 1300,
    height: 900,
    allowsGuests: true,
    guestScript: { path: join(scriptFolder, 'browser-guest.js'), world: GUEST_WORLD_ID },
  });
  const { contents } = window;

  // The tabs that still wait for their guest, in the order in which the guests were requested.
  // `showTabs` adds to the end, and the `guest-attached` handler takes from the front.
  const wanted: { workspaceId: string; tabId: string }[] = [];
  // The state of a loading tab can arrive several times. This set makes sure that the tab gets one
  // guest, because a second one would be paired with the wrong tab.
  const shown = new Set<string>();
  const showTabs = ({ workspaceId, partition, tabs }: BrowserWorkspaceStateSnapshot) => {
    for (const { tabId } of tabs.filter(({ isLoading }) => isLoading)) {
      if (shown.has(tabId)) continue;
      shown.add(tabId);
      wanted.push({ workspaceId, tabId });
      // `addGuest` is a function of the interface's page. `JSON.stringify` turns the partition
      // into a valid string literal for the script, and the inner `void` keeps the script from
      // returning a value.
      void contents.evaluate(`void addGuest(${JSON.stringify(partition)})`);
    }
  };
  const service = new BrowserWorkspaceService({
    userDataPath: userDataFolder,
    images,
    sessions,
    dialogs,
    mainWindow: () => window,
    send: (channel, ...args) => {
      if (channel.name === 'browserWorkspace:stateChanged') showTabs(args[0] as never);
    },
    readPageTools: () => readFile(join(scriptFolder, 'page-tools.js'), 'utf8'),
    isMadeForConversation: () => false,
  });
  setupBrowserWorkspaceIpc(channels, service, async () => null);
  contents.on('guest-requested', (_attachment, { partition }) =>
    service.acceptsPartition(partition),
  );
  contents.on('guest-attached', (guest) => {
    service.onGuestAttached(guest);
    // An attached guest doesn't say which tab it belongs to, so this assumes that guests attach in
    // the order of their requests. A guest that no tab waits for isn't registered.
    const tab = wanted.shift();
    if (!tab) return;
    const registration = { ...tab, webContentsId: guest.id, ...PANE };
    // Ignores errors, because the tab may have been closed in the meantime.
    service.registerGuest(registration, contents).catch(() => {});
  });
  window.on('ready-to-show', () => window.show());
  // Loads the page after all handlers are set, so that none of its events are missed.
  await contents.load(windows.interfaceUrl);

  const project = join(userDataFolder, 'project');
  await mkdir(project, { recursive: true });
  // The ID is the same as the default `chat` of `call`, so tools that are called without a chat
  // work in this workspace.
  const conversation = { conversationId: 'chat', projectPath: project };
  const { workspaceId } = await service.conversations.resolveForConversation(conversation);
  let calls = 0;
  /** Calls a tool like the agent of a chat does. */
  const call = async (
    toolName: string,
    input: Record<string, unknown> = {},
    signal = new AbortController().signal,
    chat = 'chat',
  ) => {
    // Numbers the calls, so that each request has an ID of its own.
    const toolCallId = `call-${++calls}`;
    const args = convertAgentArgumentsForDesktopTool(toolName, input, {
      chatId: chat,
      folder: project,
      project,
    });
    const request = createToolRequest({
      requestId: toolCallId,
      toolCallId,
      toolName,
      args,
    } as never);
    const result = (await service.tools.execute(request, project, signal)) as ToolResult;
    const { outcome } = result;
    // Takes the second member of the outcome, which holds the tool's own result. This depends on
    // the order of the members. Without an outcome, the result is `undefined`.
    return Object.values(outcome ?? {})[1] as Record<string, unknown>;
  };
  /** Returns the page of a tab. Waits until the page exists, because the call that opens a tab may return earlier. */
  const guestOf = async (tabId: string) => {
    // The loop has no time limit of its own, so pass only the ID of a tab that is open and will
    // get a page.
    for (;;) {
      const guest = await service.resolveActiveGuest(workspaceId, tabId, contents);
      if (guest) return guest;
      await delay(20);
    }
  };
  // `main.ts` passes these members to each test script as variables with the same names. Renaming
  // one breaks the scripts that use it.
  return { application, window, contents, service, workspaceId, call, guestOf };
}
