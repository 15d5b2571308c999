/*
 * Runs a HandoffFollower against a stubbed cloud service, a stubbed bridge to the main process and
 * fake timers. The tests set `answer`, which the service returns until it is replaced, then
 * advance the time or call a method, and check the displayed status and the requests that were
 * sent. `follow` has to come first, because it creates the follower and the `stop` function that
 * is called after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  BROWSER_WORKSPACE_IPC,
  type BrowserWorkspaceStateSnapshot,
} from '../../../../features/browser-workspace/contract/browser-workspace';
import { CLOUD_PREVIEW_IPC } from '../../../../features/runtime-handoff/contract/runtime-handoff';
import type { RuntimeHandoffStatus } from '../../../../shared/runtime-handoff';
import { getHandoffStatusForDisplay } from '../../../handoff/handoff-state';
import { createServiceResponse, stubCloudService } from '../../../services/cloud/service-fixture';
import { getCloudPreview } from '../../../services/links/cloud-preview-registry';
import { HandoffFollower } from './handoff-follower';

const inCloud = (facts: Partial<RuntimeHandoffStatus> = {}): RuntimeHandoffStatus => ({
  conversation_id: 'c',
  handoff_id: 'h',
  phase: 'active_cloud',
  direction: 'to_cloud',
  runtime_connected: true,
  protocol_version: 3,
  strict_actor_placement: true,
  ...facts,
});
const HERE = { conversation_id: 'c', phase: 'idle', direction: 'to_local' };
const PREVIEW = 'https://preview.dev/app';
const success = true as const;

let answer: unknown;
let lines: () => string[];
let called: () => string[];
let follower: HandoffFollower;
let stop: () => void;
let bridge: ReturnType<typeof stubCloudService>['bridge'];

const view = () => getHandoffStatusForDisplay(follower.store.getSnapshot());
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

beforeEach(() => {
  vi.useFakeTimers();
  const stubbed = stubCloudService(() => answer);
  // Shortens the requests to their last part, so that a status request reads `GET status`.
  lines = () => stubbed.lines().map((line) => line.replace('/runtime-handoff/c/', ''));
  bridge = stubbed.bridge;
  // Keeps only the channels of the cloud preview, so calls about the browser workspace don't
  // affect the expected lists.
  called = () => bridge.sent.map(({ channel }) => channel).filter((name) => /^cloudP/.test(name));
  bridge.answer(CLOUD_PREVIEW_IPC.disconnect, () => ({ success }));
  const expectedUrl = 'http://127.0.0.1:3000/';
  const state = { phase: 'running', expectedUrl };
  bridge.answer(CLOUD_PREVIEW_IPC.start, () => ({ success, state }));
  const connection = { previewUrl: PREVIEW, expiresAt: '', reused: false };
  bridge.answer(CLOUD_PREVIEW_IPC.connect, () => ({ success, ...connection }));
  const restored = { available: true, localUrl: expectedUrl };
  bridge.answer(CLOUD_PREVIEW_IPC.restoreLocal, () => ({ success, ...restored }));
  const workspace = { workspaceId: 'w' } as BrowserWorkspaceStateSnapshot;
  bridge.answer(BROWSER_WORKSPACE_IPC.resolveForConversation, () => ({
    success,
    workspaceId: 'w',
    state: workspace,
  }));
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function follow(first: unknown, viewOnly = false) {
  answer = first;
  const options = { projectPath: '/p', viewOnly, continueInCloudEnabled: false };
  // The options are passed as a function, because the follower reads them again each time it needs
  // them.
  follower = new HandoffFollower('c', () => options);
  stop = follower.start();
  // Advancing by zero milliseconds lets the first status request and the work that follows from it
  // settle before the test continues.
  return pass(0);
}

it('for a chat that runs on this computer, the status of a move to the cloud is requested only once', async () => {
  await follow({ conversation_id: 'c', phase: 'idle' });
  await pass(120_000);
  expect(lines()).toEqual(['GET status']);
  expect(view()).toMatchObject({ locationPending: false, isBusy: false, cloudPreviewUrl: null });
  // Moving to the cloud isn't enabled in these options, so the method returns no warnings and
  // sends no request.
  expect(await follower.shiftToVm('c', '/p', 'r')).toEqual([]);
});

it('reads the handoff status less often after errors, and reports the third error in a row', async () => {
  await follow(createServiceResponse({ detail: 'Away' }, 500));
  // The second request is due exactly 2000 ms after the first error. The next waits are 4000 ms
  // and 8000 ms, so the third error arrives 6 seconds after the first one.
  await pass(1999);
  expect(lines()).toHaveLength(1);
  answer = createServiceResponse({ detail: 'Away' }, 500);
  await pass(1);
  // Two errors in a row aren't shown yet, because a short interruption often ends by itself.
  expect(view().failureReason).toBeNull();
  answer = createServiceResponse({ detail: 'Away' }, 500);
  await pass(4000);
  expect(lines()).toHaveLength(3);
  expect(view().failureReason).toBe('Away');
  // A single successful answer clears the message and resets the count of failures.
  answer = HERE;
  await pass(8000);
  expect(view().failureReason).toBeNull();
});

it('shows the preview in the cloud while the chat works there, and restores the local preview afterwards', async () => {
  await follow(inCloud({ runtime_provider: 'daytona' }));
  expect(view()).toMatchObject({ cloudPreviewUrl: PREVIEW, previewAutoOpen: true });
  expect(getCloudPreview('c')?.previewUrl).toBe(PREVIEW);
  const press = () => document.dispatchEvent(new KeyboardEvent('keydown'));
  const touches = () => lines().filter((line) => line === 'POST activity').length;
  // The first connected status has already reported activity, so this key press falls within the
  // 30 seconds in which no further report is sent.
  press();
  expect(touches()).toBe(1);
  await pass(30_000);
  press();
  // Status answers report activity as well as key presses do, but the limit allows only one more
  // report, whichever of them comes first.
  expect(touches()).toBe(2);

  // The move back begins. The cloud preview has to disappear during this phase, before the chat
  // has arrived on this computer.
  answer = inCloud({ phase: 'syncing', direction: 'to_local', runtime_connected: false });
  await pass(15_000);
  expect(view()).toMatchObject({ isBusy: true, cloudPreviewUrl: null });
  answer = HERE;
  // A move in progress is polled often enough that its end is noticed within a second.
  await pass(1000);
  expect(view()).toMatchObject({ isBusy: false, localPreviewUrl: 'http://127.0.0.1:3000/' });
  expect(getCloudPreview('c')).toBeUndefined();
  // The local preview is restored before the cloud preview is disconnected.
  expect(called().slice(-2)).toEqual(['cloudPreview:restoreLocal', 'cloudPreview:disconnect']);
});

it('restarts the local preview, and reports if that fails', async () => {
  await follow({ conversation_id: 'c', phase: 'idle' });
  expect(await follower.refreshPreview()).toBe('http://127.0.0.1:3000/');
  expect(view().previewAutoOpen).toBe(false);
  bridge.answer(CLOUD_PREVIEW_IPC.restoreLocal, () => ({ success: false as const, error: '' }));
  expect(await follower.refreshPreview()).toBeNull();
  expect(view().localPreviewError).toBe('The local preview did not become ready.');
});

it('shows the preview of another person’s chat, but does not start it', async () => {
  bridge.answer(CLOUD_PREVIEW_IPC.snapshot, () => ({ success, available: false }));
  await follow(inCloud({ runtime_provider: 'daytona' }), true);
  expect(called()).toEqual(['cloudPreview:snapshot']);
  // Someone who only views the chat must not keep its sandbox awake, so no `POST activity` follows
  // the status request.
  expect(lines()).toEqual(['GET status']);
  expect(view()).toMatchObject({ cloudPreviewUrl: null, cloudPreviewError: null });
});

it('a cloud preview that failed to start is started again automatically', async () => {
  bridge.answer(CLOUD_PREVIEW_IPC.start, () => ({ success: false as const, error: 'No port' }));
  await follow(inCloud());
  expect(view().cloudPreviewError).toBe('No port');
  // The handoff record stays the same during this time, so the second start comes from a retry and
  // not from a changed status.
  await pass(5000);
  expect(called()).toEqual(['cloudPreview:start', 'cloudPreview:start']);
});

it('the error from waking a suspended cloud agent is shown until the agent is connected', async () => {
  await follow(inCloud({ runtime_connected: false, cloud_runtime_state: 'suspended' }));
  answer = createServiceResponse({ detail: 'No room' }, 503);
  // The method doesn't reject if the service refuses. It puts the error in the state and resets
  // `isWaking`, so the user can try again.
  await follower.wakeAgent();
  expect(view()).toMatchObject({ isWaking: false, wakeError: 'No room' });
  answer = inCloud();
  // An ordinary status answer is enough to clear the error, because accepting a connected record
  // always does that.
  await follower.refreshStatus();
  expect(view().wakeError).toBeNull();
});

it('waking a suspended cloud agent connects the chat to the agent', async () => {
  await follow(inCloud({ runtime_connected: false, cloud_runtime_state: 'suspended' }));
  // The record asks for a recovery too, since `retryRecovery` returns without a request otherwise.
  answer = { ready: true, ...inCloud({ recovery_required: true, failure_reason: 'Lost' }) };
  await follower.wakeAgent();
  expect(view()).toMatchObject({ runtimeConnected: true, wakeError: null, recoveryRequired: true });
  answer = createServiceResponse({ detail: 'Not yet' }, 409);
  await follower.retryRecovery();
  // The error of the failed retry is displayed instead of `Lost`, the reason in the record.
  expect(view().failureReason).toBe('Not yet');
  answer = inCloud();
  await follower.retryRecovery();
  // The accepted record no longer requires a recovery, and the error of the earlier attempt is
  // cleared with it.
  expect(view()).toMatchObject({ recoveryRequired: false, failureReason: null });
});
