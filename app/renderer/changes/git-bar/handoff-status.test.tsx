/*
 * Checks what the user sees while a chat moves between the cloud and this computer. The first
 * table covers which message wins above the composer, and the second the status in the bar. The
 * last test renders the hook that opens previews repeatedly, because its result depends on the
 * previous renders.
 */
import { cleanup, render, renderHook, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { IDLE_HANDOFF_VIEW, type RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import { CloudHandoffStatus, getNoticeAboveComposer } from './handoff-status';
import { useOpenPreviewAutomatically } from './use-automatic-preview';

afterEach(cleanup);

const returning: Partial<RuntimeHandoffView> = {
  direction: 'to_local',
  phase: 'syncing',
  isBusy: true,
  statusMessage: 'Saving',
};
const failed: Partial<RuntimeHandoffView> = {
  direction: 'to_local',
  phase: 'failed',
  failureReason: 'Lost',
};

// The first three rows show the priority: the migration message, then the bar's own message, then
// the failure. A failed move to the cloud gives no message here, and a preview error counts only
// in the idle phase.
it.each<[Partial<RuntimeHandoffView>, own: string | null, expected: string | null]>([
  [{ ...failed, migrationMessage: 'Old' }, 'Mine', 'Old'],
  [failed, 'Mine', 'Mine'],
  [failed, null, 'VM handoff failed: Lost'],
  [{ ...failed, direction: 'to_cloud' }, null, null],
  [{ phase: 'idle', localPreviewError: 'No port' }, null, 'Local preview: No port'],
  [{ phase: 'active_cloud', localPreviewError: 'No port' }, null, null],
])('shows for the handoff %j and the message %j of the bar: %j', (handoff, own, expected) => {
  expect(getNoticeAboveComposer({ ...IDLE_HANDOFF_VIEW, ...handoff }, own)).toBe(expected);
});

// The expected text of the last row has no space in the middle, because textContent joins the
// label and the button directly.
it.each<[Partial<RuntimeHandoffView>, text: string]>([
  [returning, 'Syncing files'],
  [{ ...returning, phase: 'rebinding' }, 'Resuming locally'],
  [{ ...returning, direction: 'to_cloud' }, ''],
  [{ ...returning, statusMessage: null }, ''],
  [failed, ''],
  [{ ...failed, recoveryRequired: true }, 'Recovery neededRetry recovery'],
])('shows for the handoff %j the text %j', (handoff, text) => {
  const onRetry = vi.fn();
  const facts = { ...IDLE_HANDOFF_VIEW, ...handoff };
  const bar = <CloudHandoffStatus handoff={facts} isComposerNoticeShown={false} {...{ onRetry }} />;
  const { container } = render(bar);
  expect(container.textContent).toBe(text);
  // Rows without the button skip the click, and therefore expect no retry.
  screen.queryByRole('button', { name: 'Retry recovery' })?.click();
  expect(onRetry).toHaveBeenCalledTimes(handoff.recoveryRequired ? 1 : 0);
});

it('opens each preview only once, unless opening it has failed', async () => {
  const open = vi.fn(async (_url: string) => {});
  const offer = (cloudPreviewUrl: string | null, previewAutoOpen = true, place = 'chat') => ({
    offer: { ...IDLE_HANDOFF_VIEW, cloudPreviewUrl, previewAutoOpen },
    place,
  });
  const { rerender } = renderHook(
    ({ offer, place }) => useOpenPreviewAutomatically(offer, place, open),
    {
      initialProps: offer('one'),
    },
  );
  rerender(offer('one'));
  // With automatic opening off, 'two' is still remembered as the latest preview. Turning it on in
  // the next render therefore doesn't open it.
  rerender(offer('two', false));
  rerender(offer('two', true));
  expect(open.mock.calls).toEqual([['one']]);
  open.mockRejectedValueOnce(new Error('No browser'));
  rerender(offer('three'));
  await vi.waitFor(() => expect(open).toHaveBeenCalledTimes(2));
  // The failed attempt was forgotten, so this render opens 'three' again. That is the third call,
  // and the render after it adds none.
  rerender(offer('three'));
  rerender(offer('three'));
  expect(open).toHaveBeenCalledTimes(3);
  rerender(offer('two', true, 'other'));
  expect(open).toHaveBeenLastCalledWith('two');
});
