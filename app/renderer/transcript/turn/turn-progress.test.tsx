/*
 * Tests TurnProgress through what the user finds on the page: texts, button names, `aria-expanded`
 * and the `inert` attribute of collapsed regions. The helpers `steps` and `text` build blocks, and
 * `turn` wraps them in the providers that the component needs. Several tests render a turn and
 * then rerender it with other props, because opening and collapsing depend on the change between
 * two renders. The clock stands still during each test, so that durations can be compared exactly.
 */
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import { ThemeRoot } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { type TranscriptActions, TranscriptActionsProvider } from '../messages/transcript-actions';
import { createTimelineBlock, createTraceGroup, toolCall } from './tool-call-fixture';
import { toolCallTarget } from './tool-call-label';
import { TurnProgress } from './turn-progress';

// Unloads modules that other test files may have loaded without the mock below.
vi.hoisted(() => vi.resetModules());
// The replacement still runs the original function, so labels stay real, but its calls can now be
// counted. It has to be registered before TurnProgress is loaded, which Vitest ensures by hoisting
// the call above the imports.
vi.mock('./tool-call-label', async (importOriginal) => {
  const original = await importOriginal<{ toolCallTarget: typeof toolCallTarget }>();
  return { toolCallTarget: vi.fn(original.toolCallTarget) };
});

// These observers never report a size, so nothing in the tests can depend on a measured height.
beforeEach(() =>
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  ),
);
/**
 * Read once from the real clock and then used as the frozen time of each test, so `startedAt` is
 * exactly 65 seconds ago. Only `Date` is faked, and timers keep running normally.
 */
const now = Date.now();
// Stops the clock, because the shown duration would otherwise include the time that the test takes.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now }));
// Unmounts first, while the ResizeObserver stub and the frozen clock are still in place for
// effects that clean up.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

type Props = Partial<ComponentProps<typeof TurnProgress>>;
const startedAt = now - 65_000;
/**
 * The props are spread last, so a test can replace the defaults, including `startedAt`.
 */
const turn = (blocks: TimelineBlock[], props: Props = {}, actions: TranscriptActions = {}) => (
  <ThemeRoot>
    <PlatformProvider>
      <TranscriptActionsProvider value={actions}>
        <TurnProgress blocks={blocks} startedAt={startedAt} artifactMetadata={null} {...props} />
      </TranscriptActionsProvider>
    </PlatformProvider>
  </ThemeRoot>
);
const steps = (...calls: ReturnType<typeof toolCall>[]) =>
  createTimelineBlock('assistant_trace', { groups: [createTraceGroup('g', calls)] });
/**
 * The scope “final” keeps this text outside the collapsible steps. A test can override it, or the
 * order, through `facts`.
 */
const text = (content: string, facts: Partial<TimelineBlock> = {}) =>
  createTimelineBlock('markdown', { order: 2, scope: 'final', data: { content }, ...facts });
/**
 * Matches “Working for 1m 5s” as well as “Steered after time unavailable”. The name of an
 * expandable row, such as “Show details for Run ls”, would match too, and getByRole fails on two
 * matches, so this suits tests whose rows have no such name.
 */
const header = () => screen.getByRole('button', { name: /(?:for|after) / });

describe('the steps of a turn', () => {
  it('are visible while it is running, and then collapse below a line with its duration', () => {
    // The note is listed first but has the order 2, so the check below for “a.ts” before “A note”
    // also proves that blocks are sorted.
    const blocks = [text('A note'), steps(toolCall('Read a.ts'))];
    const { rerender } = render(turn(blocks, { turnRunning: true }));
    expect(header().textContent).toBe('Working for 1m 5s');
    expect(document.body.textContent).toMatch(/a\.ts.*A note/);

    // With an end time, the duration no longer comes from the clock: 9,000 ms after the start
    // gives “9s”, although 65 seconds have passed.
    const ended = { completedAt: startedAt + 9_000, messageStatus: 'completed' } as const;
    rerender(turn(blocks, { ...ended, hasFollowingOutput: true }));
    expect(header().textContent).toBe('Worked for 9s');
    expect(header().getAttribute('aria-expanded')).toBe('false');
    // Collapsed steps stay in the document and are only made inert, so the test looks for an inert
    // ancestor instead of a missing element.
    expect(screen.getByText('a.ts').closest('[inert]')).not.toBeNull();
    expect(screen.getByText('A note').closest('[inert]')).toBeNull();
    fireEvent.click(header());
    expect(screen.getByText('a.ts').closest('[inert]')).toBeNull();
  });

  it('stay visible after the user has interrupted the turn with a new prompt, until an answer follows', () => {
    const blocks = [steps(toolCall('Read a.ts'))];
    const { rerender } = render(turn(blocks, { messageStatus: 'interrupted' }));
    // The turn isn't running, but an interrupted turn without following output stays open. It has
    // no `completedAt`, hence no duration.
    expect(header().textContent).toBe('Steered after time unavailable');
    expect(header().getAttribute('aria-expanded')).toBe('true');
    rerender(turn(blocks, { messageStatus: 'interrupted', hasFollowingOutput: true }));
    expect(header().getAttribute('aria-expanded')).toBe('false');
  });

  it('are shown even if some blocks are empty, and an error message replaces a block that can’t be rendered', () => {
    // React reports errors caught during rendering on the console, and the broken block below
    // causes one on purpose.
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const bare = [
      'assistant_trace',
      'markdown',
      'user_steer',
      'summary',
      'diff',
      'artifact',
      'wireframe_artifact',
      'todo_list',
      'hologram',
    ].map((kind) => createTimelineBlock(kind));
    // A number in place of the text makes this one block fail. It shares the default order 2, so
    // its error message comes before “Still here” with the order 3.
    const broken = text('', { block_id: 'broken', data: { content: 7 as unknown as string } });
    render(turn([...bare, broken, text('Still here', { order: 3 })], { turnRunning: true }));
    const tiers = [...document.querySelectorAll('[data-turn-progress-tier="always"]')];
    // Blocks without content may leave an empty wrapper, so empty texts are filtered out before
    // the comparison.
    expect(tiers.map((tier) => tier.textContent).filter(Boolean)).toEqual([
      'This part of the chat could not be shown.',
      'Still here',
    ]);
  });

  it('are only rendered again if they have changed', () => {
    const calls = Array.from({ length: 200 }, (_, n) => toolCall(`Read file-${n}.ts`));
    // The round trip through JSON creates new objects for every record, as if the whole turn had
    // arrived again. Identity alone can then no longer tell which calls are unchanged.
    const records = () => JSON.parse(JSON.stringify([steps(...calls)]));
    const { rerender } = render(turn(records(), { turnRunning: true }));
    fireEvent.click(screen.getByRole('button', { name: /Read 200 files/ }));
    // Forgets the calls from the first render and from opening the group, so that the count below
    // covers only the update.
    vi.mocked(toolCallTarget).mockClear();
    calls[7] = toolCall('Read file-7.ts', { status: 'running', status_text: 'Halfway' });
    rerender(turn(records(), { turnRunning: true }));
    expect(screen.getByText('Halfway')).toBeTruthy();
    // One call for 200 rows shows that the 199 unchanged rows were skipped.
    expect(toolCallTarget).toHaveBeenCalledTimes(1);
  });
});

describe('a step', () => {
  it('expands by keyboard, but not by a click that ends a text selection', () => {
    const call = toolCall('Run ls', {
      status: 'failed',
      raw_arguments_text: '{"command":"bash -lc ls"}',
      raw_error_excerpt: '{"title":"Error","message":"No disk"}',
    });
    render(turn([steps(call)], { turnRunning: true }));
    const row = screen.getByRole('button', { name: 'Show details for Run ls — Failed' });
    // Selects the row's text, so that the following click looks like the end of dragging over it.
    getSelection()?.selectAllChildren(row);
    fireEvent.click(row);
    expect(row.getAttribute('aria-expanded')).toBe('false');
    getSelection()?.removeAllRanges();
    fireEvent.keyDown(row, { key: 'Enter' });
    expect(row.getAttribute('aria-expanded')).toBe('true');
    expect(screen.getByText('No disk')).toBeTruthy();
  });

  it('summarizes its nested steps while it is collapsed', () => {
    // The parts share the tool call id “p” with their parent and differ in the inner id, which is
    // how they become its nested steps.
    const part = (id: string, facts: object) =>
      toolCall('Read a.ts', {
        tool_call_id: 'p',
        inner_tool_call_id: id,
        row_level: 'inner',
        ...facts,
      });
    const parent = toolCall('Review it', { tool_call_id: 'p', summary: 'looks fine' });
    const calls = [parent, part('1', { status: 'failed' }), part('2', {})];
    render(turn([steps(...calls)], { turnRunning: true }));
    // The parent itself didn't fail. Its name takes “Failed step” from the first nested call.
    const row = screen.getByRole('button', { name: 'Show details for Review it — Failed step' });
    expect(within(row).getByText('Read 1 file')).toBeTruthy();
    fireEvent.click(row);
    expect(within(row).getByText('looks fine')).toBeTruthy();
  });
});

describe('the results of a turn', () => {
  it('include a button to open each document', () => {
    const onOpenArtifact = vi.fn();
    const metadata = { path: 'a.md', artifactType: 'doc', title: 'A', titlePrefix: '', size: 5 };
    // Describes only “a.md”. The block without a path falls back to this metadata, while “b.md”
    // has another path and so must not receive its type or size.
    const known = { ...metadata, attachmentId: 'x', mimeType: 'text/markdown' };
    const artifact = (path?: string) =>
      createTimelineBlock('artifact', { block_id: `${path}`, data: { path, title: 'A' } });
    render(turn([artifact(), artifact('b.md')], { artifactMetadata: known }, { onOpenArtifact }));
    for (const button of screen.getAllByRole('button', { name: /^Open/ })) fireEvent.click(button);
    expect(onOpenArtifact.mock.calls).toEqual([
      ['a.md', { mimeType: 'text/markdown', size: 5 }],
      ['b.md', { mimeType: undefined, size: undefined }],
    ]);
  });

  it("include an error card for an error in the answer's text, below the preceding text", () => {
    const onRetry = vi.fn(async () => {});
    // The blank line separates the text to keep from the error, which moves to a card with a
    // button to retry.
    const content = 'Halfway there.\n\nSorry, I encountered an error: 429 too many requests';
    render(turn([text(content)], { onRetry }));
    expect(screen.getByText('Halfway there.')).toBeTruthy();
    fireEvent.click(screen.getByRole('button', { name: 'Retry' }));
    expect(onRetry).toHaveBeenCalled();
  });
});
