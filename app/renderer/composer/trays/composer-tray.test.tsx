/*
 * Tests the tray above the composer: its tabs, its queue rows, the moment at which a finished plan
 * disappears, and the texts for attachments and the "Steer" button. The helpers `queued`, `plan`
 * and `tray` build complete inputs, so each test names only what matters to it. Time is simulated,
 * so delays pass only when a test advances the timers inside `act`, which also lets React apply
 * the resulting updates.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { selectedTextPillFrom } from '../../conversation/pills/selected-text-pill';
import type { QueuedMessageView, TodoPlan } from '../../conversation/thread/chat-thread';
import { ComposerTray } from './composer-tray';
import { queuedAttachmentSummary } from './queued-attachment-summary';
import { getSteerButtonTooltip } from './queued-message-row';

beforeEach(() => void vi.useFakeTimers());
// Unmounts the components while the fake timers are still installed, so their cleanup acts on the
// same timers that they started.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The ID also becomes the client message ID, which is the React key of the row, so different IDs
 * give separate rows.
 */
const queued = (id: string, changes: Partial<QueuedMessageView> = {}): QueuedMessageView => ({
  inputId: id,
  conversationId: 'c',
  targetTurnId: null,
  authorId: 'me',
  content: `Do ${id}`,
  attachmentFilenames: [],
  submittedContextPills: [],
  contextPills: [],
  clientMessageId: id,
  createdAt: 0,
  status: 'queued',
  requestMode: 'queue',
  queueLabel: '',
  ...changes,
});
/**
 * The count decides whether the plan is finished, not the items: `plan(2)` is finished although
 * its second item has no status.
 */
const plan = (completedCount: number, changes: Partial<TodoPlan> = {}): TodoPlan => ({
  revisionKey: 'r',
  intentSummary: '',
  items: [{ content: 'One', status: 'completed' }, { content: 'Two' }],
  completedCount,
  totalCount: 2,
  fromEarlierPrompt: false,
  ...changes,
});

type Props = ComponentProps<typeof ComposerTray>;
/**
 * The defaults describe a running turn without a queue or a plan, for which the tray renders
 * nothing.
 */
const tray = (changes: Partial<Props>) => (
  <ComposerTray
    queuedMessages={[]}
    plan={null}
    chatSessionKey="s"
    isTurnRunning
    isSteerReady
    activeSteerTargetId="t"
    onSteerQueuedMessage={vi.fn()}
    {...changes}
  />
);
const isShown = () => document.querySelector('.u-chat-tray') !== null;

it('shows the queue and the plan in separate tabs', () => {
  const onSteerQueuedMessage = vi.fn();
  render(tray({ queuedMessages: [queued('a')], plan: plan(1), onSteerQueuedMessage }));
  expect(screen.getAllByRole('tab').map(({ textContent }) => textContent)).toEqual([
    'Queued (1)',
    'Plan (1/2)',
  ]);
  // The queue's tab is selected at first, so its button is there without choosing a tab.
  fireEvent.click(screen.getByRole('button', { name: 'Steer this queued message now' }));
  expect(onSteerQueuedMessage).toHaveBeenCalledWith(expect.objectContaining({ inputId: 'a' }));
  // The arrow key switches to the plan's tab, which replaces the queue's card with the plan's.
  fireEvent.keyDown(screen.getByRole('tab', { name: /Queued/ }), { key: 'ArrowRight' });
  fireEvent.click(screen.getByRole('button', { name: /1 out of 2 Completed/ }));
  expect(screen.getAllByTestId('plan-step-row')[1]?.textContent).toBe('Pending: Two');
});

it('removes only one queued message on a double click, although the next one moves into its place', () => {
  const onDeleteQueuedMessage = vi.fn();
  const left = (...ids: string[]) =>
    tray({ queuedMessages: ids.map((id) => queued(id)), onDeleteQueuedMessage });
  const { rerender } = render(left('a', 'b'));
  // `detail` is the position of the click in a series: 1 for a single click, 2 for the second
  // click of a double click.
  const press = (detail: number) => {
    const [first] = screen.getAllByRole('button', { name: 'Remove from queue' });
    fireEvent.click(first as HTMLElement, { detail });
  };
  press(1);
  // The parent removes "a" between the two clicks, so the second one lands on the button of "b".
  rerender(left('b'));
  press(2);
  expect(onDeleteQueuedMessage).toHaveBeenCalledOnce();
  // A new series starts at 1 again, so this click does remove "b".
  press(1);
  expect(onDeleteQueuedMessage).toHaveBeenCalledTimes(2);
});

it('hides a plan a moment after it was finished, and never shows a plan that was finished earlier', () => {
  // Only a "live" plan gets its moment on screen. The last step of this test shows that a plan
  // from the history is hidden at once.
  const view = render(tray({ plan: plan(2), planProvenance: 'live' }));
  // After five seconds the plan is still in the page, but marked as leaving. It's gone when the
  // 180 ms of the exit have passed, too.
  act(() => vi.advanceTimersByTime(5000));
  expect(document.querySelector('[data-plan-exit="down"]')).not.toBeNull();
  act(() => vi.advanceTimersByTime(180));
  expect(isShown()).toBe(false);

  // The hidden plan must appear again when it has a new revision.
  view.rerender(tray({ plan: plan(2, { revisionKey: 'r2' }), planProvenance: 'live' }));
  expect(isShown()).toBe(true);
  view.rerender(
    tray({
      plan: plan(2, { revisionKey: 'r2' }),
      planProvenance: 'live',
      queuedMessages: [queued('a')],
    }),
  );
  // With a queue, only the plan goes away. The queue is then the only tray, so there are no tabs
  // either.
  act(() => vi.advanceTimersByTime(5000));
  expect(screen.queryByRole('tab')).toBeNull();
  expect(screen.getByText('1 Queued message')).toBeTruthy();

  view.rerender(tray({ plan: plan(2, { revisionKey: 'r3' }), planProvenance: 'history' }));
  expect(isShown()).toBe(false);
});

it('shows the quotes of a queued message after the pointer has rested on the button, or once the button has the focus', () => {
  // Supplies a `CSS.escape` that returns its input as a string, without escaping anything.
  vi.stubGlobal('CSS', { escape: String });
  const passage = { text: 'Large disks', blockId: 'b', sourceKind: 'assistant_markdown' } as const;
  const contextPills = [selectedTextPillFrom(passage, 'm')];
  render(
    tray({ queuedMessages: [queued('a', { contextPills, submittedContextPills: contextPills })] }),
  );
  const button = screen.getByRole('button', { name: 'View quoted text' });
  const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms));
  const isOpen = () => screen.queryByText('Large disks') !== null;

  // Leaving after 200 ms cancels the opening, so nothing appears even a second later. Resting for
  // 250 ms is enough.
  fireEvent.pointerEnter(button);
  wait(200);
  fireEvent.pointerLeave(button);
  wait(1000);
  expect(isOpen()).toBe(false);
  fireEvent.pointerEnter(button);
  wait(250);
  expect(isOpen()).toBe(true);
  // After the pointer has left, the quotes are gone within 150 ms.
  fireEvent.pointerLeave(button);
  wait(150);
  expect(isOpen()).toBe(false);

  // The focus opens the quotes without any delay, so no timers are advanced here.
  act(() => button.focus());
  expect(isOpen()).toBe(true);
  // A mouse click neither closes the open quotes nor moves the focus into them, unlike the
  // keyboard press below.
  fireEvent.click(button, { detail: 1 });
  expect(isOpen()).toBe(true);
  expect(document.activeElement).toBe(button);
  // A click without `detail` is a press of Enter or Space.
  fireEvent.click(button);
  expect(screen.getByRole('dialog').contains(document.activeElement)).toBe(true);
  // Escape gives the focus back to the button. The long wait shows that this doesn't open the
  // quotes again.
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' });
  wait(1000);
  expect(document.activeElement).toBe(button);
  expect(isOpen()).toBe(false);
});

it('summarizes the attachments of a queued message', () => {
  // The upper-case extension still counts as an image. A single other file makes the whole text
  // speak of files, and so does a name without an extension.
  expect(queuedAttachmentSummary([]).summary).toBe('');
  expect(queuedAttachmentSummary(['a.PNG', 'b.heic']).summary).toBe('2 images attached');
  expect(queuedAttachmentSummary(['a.png', 'b.pdf']).summary).toBe('2 files attached');
  expect(queuedAttachmentSummary(['notes']).summary).toBe('1 file attached');
});

// The status comes first: the texts for "submitting" and "steering" appear despite the
// attachments. In the third row, attachments take precedence over annotations.
it.each([
  ['submitting', true, false, /as soon as it is accepted/],
  ['steering', true, false, /Submitting/],
  ['queued', true, true, /with attachments/],
  ['queued', false, true, /browser annotations/],
  ['queued', false, false, /next available step/],
] as const)(
  'the tooltip of the “Steer” button says when a message with the status “%s” can be sent to the running agent',
  (status, hasAttachments, hasAnnotations, title) => {
    expect(
      getSteerButtonTooltip({
        status,
        hasAttachments,
        hasAnnotations,
        isAgentReadyForMessage: false,
      }),
    ).toMatch(title);
  },
);
