import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ToolResult } from '../proto/generated/vostrel/agent';
import { DesktopToolBridge, type LocalToolExecutor } from './desktop-tool-bridge';

let execute: LocalToolExecutor | undefined;
let isReady: boolean;
const completeDesktopTool = vi.fn(async (_id: string, _result: ToolResult) => {});
const onError = vi.fn();
let bridge: DesktopToolBridge;

beforeEach(() => {
  vi.useFakeTimers();
  isReady = true;
  execute = async ({ toolCallId }) => ({ toolCallId, outcome: undefined });
  completeDesktopTool.mockClear();
  bridge = new DesktopToolBridge({
    getSidecarClient: () => ({ isReady: () => isReady, completeDesktopTool }),
    getLocalToolExecutor: () => execute,
    isProjectRootRegistered: (path) => path === '/project',
    onError,
  });
});
afterEach(() => vi.useRealTimers());

const run = (requestId = 'r', args: Record<string, unknown> = {}, toolName = 'browser_open') =>
  bridge.handleRequest({
    type: 'sidecar.desktop_tool_request',
    requestId,
    toolCallId: 't',
    toolName,
    args,
  });
const answers = () =>
  completeDesktopTool.mock.calls.map(([id, { outcome }]) =>
    outcome?.$case === 'failure' ? outcome.failure.message : id,
  );

it("DesktopToolBridge sends the tool's result to the runtime, or an error if the tool failed or is unknown", async () => {
  await run();
  execute = async () => null;
  await run('r', {}, 'read_file');
  execute = async () => Promise.reject(new Error('No browser.'));
  await run();
  execute = undefined;
  await run();
  isReady = false;
  await run();
  expect(answers()).toEqual([
    'r',
    'Desktop tool executor returned no result for read_file.',
    'No browser.',
    'Desktop tool executor is not available.',
  ]);
});

it("DesktopToolBridge passes a project path to the tool only if it belongs to one of the user's projects", async () => {
  const seen: unknown[] = [];
  execute = async (_request, { projectPath, conversationId }) => {
    seen.push([projectPath, conversationId]);
    return null;
  };
  await run('r', { project_path: '/project', conversation_id: 'c' });
  await run('r', { project_path: '/etc', conversation_id: ' ' });
  expect(seen).toEqual([
    ['/project', 'c'],
    [undefined, undefined],
  ]);
});

it.each<[string, () => void]>([
  ['it is withdrawn', () => bridge.rememberCancellation('r')],
  ['its conversation is stopped', () => bridge.abortForConversation('c')],
  ['the runtime is gone', () => bridge.abortAll()],
  ['it takes too long', () => vi.advanceTimersByTime(299_000)],
  ['the same request comes again', () => void run('r')],
])('the bridge aborts a running tool and sends no result when %s', async (_name, end) => {
  let finish = () => {};
  const signals: AbortSignal[] = [];
  execute = ({ toolCallId }, { signal }) => {
    signals.push(signal);
    return new Promise((resolve) => {
      finish = () => resolve({ toolCallId, outcome: undefined });
    });
  };
  const running = run('r', { conversation_id: 'c' });
  const first = finish;
  end();
  expect(signals[0]?.aborted).toBe(true);
  first();
  await running;
  expect(completeDesktopTool).not.toHaveBeenCalled();
});

it('DesktopToolBridge ignores a tool call if the cancellation of the call has arrived first', async () => {
  bridge.rememberCancellation('r');
  await run();
  expect(answers()).toEqual([]);
  bridge.rememberCancellation('r');
  vi.advanceTimersByTime(300_000);
  await run();
  expect(answers()).toEqual(['r']);
});
