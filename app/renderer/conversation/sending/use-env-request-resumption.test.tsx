/*
 * Runs the hook against a fake desktop bridge and checks both what the agent is told and what the
 * user is shown. The bridge serves the first entry of a shared list and drops it on
 * acknowledgement, so an entry that is still in the list has not been acknowledged. The listener
 * that the hook registers is captured, which lets a test announce a new request at a chosen
 * moment. The list and the mocks are set up again before each test.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { EnvRequestChange } from '../../../features/browser-workspace/contract/env-requests';
import { useEnvRequestResumption } from './use-env-request-resumption';

const request = { requestId: 'r1', conversationId: 'c', envFilePath: '.env', vars: [] };

/**
 * The user's answers to the agent's requests for environment variables. An answer is removed from this list when the
 * agent has received it.
 */
let resumptions: { requestId: string; written: string[]; skipped: string[] }[];
let tell: (change: EnvRequestChange) => void;
const bridge = {
  onEnvRequestChanged: (listener: typeof tell) => {
    tell = listener;
    return () => {};
  },
  getPendingEnvRequest: vi.fn(),
  getPendingEnvResumption: async () => ({ success: true, resumption: resumptions[0] ?? null }),
  ackPendingEnvResumption: vi.fn(async (id: string) => {
    resumptions = resumptions.filter(({ requestId }) => requestId !== id);
    return { success: true };
  }),
  submitPendingEnvRequest: vi.fn(),
};
const send = vi.fn();
const showError = vi.fn();

beforeEach(() => {
  resumptions = [];
  vi.resetAllMocks();
  // The defaults have to be set after the reset, because it also discards the results that an
  // earlier test gave to the mocks.
  bridge.ackPendingEnvResumption.mockImplementation(async (id) => {
    resumptions = resumptions.filter(({ requestId }) => requestId !== id);
    return { success: true };
  });
  bridge.getPendingEnvRequest.mockResolvedValue({ success: true, request });
  vi.stubGlobal('DesktopBridge', { browserWorkspace: bridge });
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Only `transportAvailable` comes from the render props, so a rerender can change it while the
 * conversation and the callbacks stay the same.
 */
const open = (transportAvailable = true) =>
  renderHook(
    (props) =>
      useEnvRequestResumption({
        conversationId: 'c',
        sendResumptionMessage: send,
        showError,
        ...props,
      }),
    { initialProps: { transportAvailable } },
  );

it('tells the agent which environment variables were provided as soon as a prompt can be sent', async () => {
  resumptions = [
    { requestId: 'r1', written: ['A', 'B'], skipped: [] },
    { requestId: 'r2', written: [], skipped: ['C'] },
  ];
  const { rerender } = open(false);
  await Promise.resolve();
  expect(send).not.toHaveBeenCalled();
  // The changed value gives the hook a new resume callback, and that makes its effect run again.
  rerender({ transportAvailable: true });
  await waitFor(() => expect(resumptions).toEqual([]));
  // Each answer becomes its own prompt, in list order, and an empty list of names is written as
  // `none`.
  expect(send.mock.calls).toEqual([
    ['c', 'Env values written for: A, B; skipped: none', 'env-resumption:r1'],
    ['c', 'Env values written for: none; skipped: C', 'env-resumption:r2'],
  ]);
});

it('the names of environment variables that the user has provided are kept until the agent has been notified', async () => {
  resumptions = [{ requestId: 'r1', written: ['A'], skipped: [] }];
  send.mockRejectedValue(new Error('offline'));
  open();
  await waitFor(() => expect(showError).toHaveBeenCalledWith('offline'));
  // The rejected send ends the loop before the acknowledgement, so r1 stays pending for a later
  // attempt.
  expect(resumptions).toHaveLength(1);
});

it('keeps showing a new request for environment variables that arrives while the previous one is being saved', async () => {
  const { result } = open();
  await waitFor(() => expect(result.current?.request.requestId).toBe('r1'));
  const answer = { requestId: 'r1', values: {}, skipped: [] };
  bridge.submitPendingEnvRequest.mockResolvedValueOnce({ success: false, error: 'No space left' });
  await act(() => result.current?.submit(answer) ?? Promise.resolve());
  expect(result.current).toMatchObject({ error: 'No space left', busy: false });

  const refusal = { code: 'env_file_not_ignored', error: 'Git does not ignore it.' };
  bridge.submitPendingEnvRequest.mockResolvedValueOnce({ success: false, ...refusal });
  await act(() => result.current?.submit(answer) ?? Promise.resolve());
  expect(result.current?.error).toBe(
    'Git does not ignore it. Ask the agent to add the env file to .gitignore. Then save the environment variables again.',
  );

  // The change to r2 arrives before the save of r1 has resolved. If the hook cleared its request
  // on success, r2 would disappear.
  bridge.submitPendingEnvRequest.mockImplementationOnce(async () => {
    tell({ conversationId: 'c', request: { ...request, requestId: 'r2' } as never });
    return { success: true, written: [], skipped: [] };
  });
  await act(() => result.current?.submit(answer) ?? Promise.resolve());
  expect(result.current).toMatchObject({ request: { requestId: 'r2' }, error: null });
});
