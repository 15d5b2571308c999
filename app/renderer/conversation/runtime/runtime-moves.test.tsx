/*
 * Tests two ways of moving a chat: to another computer through useConversationTransfer, and from
 * the cloud through the RuntimeMoveQuestion dialog. The hook runs against a stubbed cloud service
 * that records the requests, so the tests can check both what was sent and that nothing was sent.
 * The dialog gets a mocked move that fails once and then succeeds.
 */
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { stubCloudService } from '../../services/cloud/service-fixture';
import type { ExecutionDestination } from '../../services/placement/execution-destinations';
import { RuntimeMoveQuestion } from './runtime-move-question';
import { useConversationTransfer } from './use-conversation-transfer';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The space in the ID shows that it is encoded in the request path, as "c%201".
 */
const CHAT: Conversation = { id: 'c 1', title: null, project_id: 'p', status: 'active' };
/**
 * The two generations differ, 3 for the runtime and 2 for the checkout, so a mix-up in the request
 * body would be noticed.
 */
const DESK: ExecutionDestination = {
  device: {
    device_id: 'desk',
    name: 'Desk',
    status: 'online',
    origin_runtime_id: 'run',
    runtime_generation: 3,
  },
  checkout: { _id: 'folder', generation: 2 },
};

/**
 * A POST request is the move itself and returns the chat with a new title. Any other request gets
 * the transfer options, which include a reason if the move isn't allowed.
 */
function openTransfer(enabled: boolean, isAllowed = true) {
  const service = stubCloudService(({ method }) =>
    method === 'POST'
      ? { ...CHAT, title: 'Moved' }
      : {
          can_transfer: isAllowed,
          binding_revision: 7,
          transfer_blocked_reason: isAllowed ? null : 'A turn is running.',
          destinations: [DESK],
        },
  );
  const onConversationUpdated = vi.fn();
  // Created once, outside the render callback, so each render gets the same objects and functions.
  const inputs = { conversation: CHAT, enabled, projectId: 'p', onConversationUpdated };
  const { result } = renderHook(() => useConversationTransfer(inputs));
  return { ...service, result, onConversationUpdated };
}

it('moves a chat to another computer only if that computer is connected', async () => {
  const { result, sent, onConversationUpdated } = openTransfer(true);
  // Lets the hook finish loading the transfer options, which the move depends on: the revision 7
  // in the request body comes from them.
  await act(async () => {});
  // A computer without a runtime ID isn't connected, even though its status here still says
  // "online".
  const asleep = { ...DESK, device: { ...DESK.device, origin_runtime_id: null } };
  await expect(result.current.transferTo(asleep)).rejects.toThrow('needs to reconnect');
  await act(async () => expect(await result.current.transferTo(DESK)).toBe(true));
  expect(sent.find(({ method }) => method === 'POST')).toMatchObject({
    path: '/chat/conversations/c%201/execution-transfer',
    body: {
      expected_binding_revision: 7,
      checkout_binding_id: 'folder',
      checkout_generation: 2,
      device_id: 'desk',
      origin_runtime_id: 'run',
      runtime_generation: 3,
      git: null,
    },
  });
  expect(onConversationUpdated).toHaveBeenCalledWith(expect.objectContaining({ title: 'Moved' }));
  expect(result.current.isTransferring).toBe(false);
});

// The last column is the number of requests. A disabled hook sends none, so it can only give a
// general reason. An enabled one sends a single request for the options, learns the service's
// reason from it and sends no move.
it.each([
  ['is disabled', false, 'This chat cannot be moved right now.', 0],
  ['is refused by the service', true, 'A turn is running.', 1],
])(
  'keeps a chat where it is and shows the reason if moving it to another computer %s',
  async (_, enabled, reason, requests) => {
    const { result, sent } = openTransfer(enabled, false);
    await act(async () => {});
    await expect(result.current.transferTo(DESK)).rejects.toThrow(reason);
    expect(sent).toHaveLength(requests);
  },
);

it('the dialog for moving a chat from the cloud to this computer stays open if the move fails', async () => {
  const onClose = vi.fn();
  // The empty error message makes the dialog fall back to its default text, which is checked
  // below.
  const confirm = vi.fn().mockRejectedValueOnce(new Error('')).mockResolvedValueOnce(undefined);
  render(<RuntimeMoveQuestion request={{ direction: 'local', confirm }} onClose={onClose} />);
  const save = () => screen.getByRole('button', { name: 'Save and continue in Local' });
  fireEvent.click(save());
  // Checked before the rejected promise is handled, while the move is still running.
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Stay in Cloud' }).disabled).toBe(
    true,
  );
  await act(async () => {});
  expect(screen.getByRole('alert').textContent).toContain('Your current workspace is retained.');
  expect(onClose).not.toHaveBeenCalled();
  // The button is found by its original label again, which shows that the dialog has left the
  // "Saving changes…" state.
  fireEvent.click(save());
  await act(async () => {});
  expect(onClose).toHaveBeenCalledOnce();
});
