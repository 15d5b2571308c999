/*
 * Draws a column of marks beside a long transcript, each standing for one prompt or a cluster of
 * neighbouring prompts. `ConversationMinimap` picks the prompts out of the rows and maps the
 * section from the scroll store to the active prompt. The memoized outline places the marks, and
 * pointer and focus decide which one is boosted and previewed. A click on a mark or its preview
 * hands a row key to `onNavigateSection`, so the transcript itself is scrolled by the caller. The
 * outline scrolls only its own viewport, to bring the active or previewed mark into sight.
 */
import {
  type CSSProperties,
  type KeyboardEvent,
  memo,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import type { TranscriptRow, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { classNames, observeSize } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import type { ChatScrollStore } from './chat-scroll-state';
import {
  createPromptSelector,
  findPrecedingPromptKey,
  getAnswerPreview,
} from './conversation-outline';
import './conversation-minimap.css';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';
import {
  calculateMinimapSize,
  calculatePromptPreviewTop,
  createMinimapTicks,
  findMinimapScrollTopForTick,
  type MinimapTick,
} from './minimap-ticks';

const MIN_SIDE_MARGIN = 56;
/**
 * Gives the pointer time to cross from a mark to its preview, which cancels the pending hide when
 * the pointer enters it.
 */
const HIDE_DELAY_MS = 100;
/**
 * Pixels added to the previewed mark, and also how many marks the effect reaches, because the
 * boost falls by 1 per mark.
 */
const MAX_BOOST = 3;

interface Tick extends MinimapTick<UserTranscriptRow> {
  preview: string;
}

export interface ConversationMinimapProps {
  messages: readonly TranscriptRow[];
  scrollState: ChatScrollStore;
  scrollContainerRef: RefObject<HTMLElement | null>;
  onNavigateSection(rowKey: string): void;
  /** Returns the latest version of a row, because the one in `messages` may be outdated. */
  newest?(row: TranscriptRow): TranscriptRow;
}

const returnUnchanged = (row: TranscriptRow) => row;

const createTicks = (prompts: readonly UserTranscriptRow[]): Tick[] =>
  createMinimapTicks(prompts).map((tick) => ({
    ...tick,
    preview: markdownToPlainPreview(tick.entry.content),
  }));

/**
 * With the preview "Fix the test" and a cluster of 3, the label is "Jump to your message and 2
 * more: Fix the test". An empty preview also drops the colon.
 */
function getTickLabel({ preview, clusterSize }: Tick): string {
  const otherPrompts = clusterSize > 1 ? ` and ${clusterSize - 1} more` : '';
  return `Jump to your message${otherPrompts}${preview && `: ${preview}`}`;
}

/** Returns whether there is enough room for the minimap beside the transcript's text. */
function useHasRoom(scrollContainerRef: RefObject<HTMLElement | null>): boolean {
  // Assumes there is room until the layout effect has measured, which happens before the browser
  // paints.
  const [hasRoom, setHasRoom] = useState(true);
  useLayoutEffect(() => {
    const scroller = scrollContainerRef.current;
    const thread = scroller?.querySelector('.chat-thread');
    if (!scroller || !thread) return;
    // Half of the spare width counts as the margin. A 900px scroller around a 780px thread leaves
    // 60px, which is enough; at 800px wide it leaves 10px, and the minimap is hidden.
    const measure = () =>
      setHasRoom((scroller.clientWidth - thread.clientWidth) / 2 >= MIN_SIDE_MARGIN);
    measure();
    return observeSize([scroller], measure);
  }, [scrollContainerRef]);
  return hasRoom;
}

/** Returns the visible part of the minimap, which can be scrolled if it has too many marks. */
function useOutlineView(viewport: RefObject<HTMLElement | null>) {
  const [view, setView] = useState({ height: 0, scrollTop: 0 });
  const updateView = useCallback(() => {
    const { clientHeight = 0, scrollTop = 0 } = viewport.current ?? {};
    setView({ height: clientHeight, scrollTop });
  }, [viewport]);
  // Reads the height before the first paint, and again when the viewport is resized. Scrolling
  // doesn't trigger this, so the caller must pass `updateView` to `onScroll`.
  useLayoutEffect(() => {
    updateView();
    return viewport.current ? observeSize([viewport.current], updateView) : undefined;
  }, [viewport, updateView]);
  return [view, updateView] as const;
}

/**
 * Holds the index of the previewed mark. The callbacks share one timer and clear it first, so at
 * most one hide is pending, and entering another mark in time replaces the preview without a gap.
 * They keep their identity between renders, which the memoized marks rely on.
 */
function useTickPreview() {
  const [previewedIndex, setPreviewedIndex] = useState<number | null>(null);
  const hideTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(hideTimer.current), []);
  const keepPreview = useCallback(() => clearTimeout(hideTimer.current), []);
  const showPreview = useCallback((index: number) => {
    clearTimeout(hideTimer.current);
    setPreviewedIndex(index);
  }, []);
  const hidePreviewSoon = useCallback(() => {
    clearTimeout(hideTimer.current);
    hideTimer.current = setTimeout(() => setPreviewedIndex(null), HIDE_DELAY_MS);
  }, []);
  return { previewedIndex, keepPreview, showPreview, hidePreviewSoon };
}

/**
 * `current` is -1 if no mark has the focus; both arrow keys then go to the first mark. The focus
 * stops at either end instead of wrapping around.
 */
const FOCUS_MOVES: Readonly<Record<string, (current: number, last: number) => number>> = {
  ArrowUp: (current) => Math.max(0, current - 1),
  ArrowDown: (current, last) => Math.min(last, current + 1),
  Home: () => 0,
  End: (_current, last) => last,
};

function moveFocus(event: KeyboardEvent<HTMLElement>) {
  // The preview is also a button, but it lies outside the `nav`, so these are the marks alone, in
  // the order of their indexes.
  const ticks = [...event.currentTarget.querySelectorAll('button')];
  const focused = ticks.findIndex((tick) => tick.matches(':focus'));
  const newIndex = FOCUS_MOVES[event.key]?.(focused, ticks.length - 1);
  // Other keys, such as Tab and Enter, keep their normal effect.
  if (newIndex === undefined) return;
  event.preventDefault();
  // Focusing a mark calls `onShow`, which scrolls it into sight smoothly. The browser's own jump
  // would interfere with that.
  ticks[newIndex]?.focus({ preventScroll: true });
}

interface MarkProps {
  tick: Tick;
  /**
   * The mark's index, which it passes back to `onShow`, so that all marks can share one callback.
   */
  place: number;
  top: number;
  boost: number;
  isActive: boolean;
  /** Whether the tab key focuses this mark. The arrow keys move the focus from there to the other marks. */
  isTabStop: boolean;
  onShow(place: number, top: number): void;
  onLeave(): void;
  onNavigate(rowKey: string): void;
}

/**
 * Memoized, so that moving the preview renders only the marks whose boost changes. This works only
 * while the callbacks and the `tick` objects stay the same.
 */
const Mark = memo(function Mark({ tick, place, top, boost, onLeave, ...mark }: MarkProps) {
  const show = () => mark.onShow(place, top);
  return (
    <button
      type="button"
      className={classNames(
        'chat-minimap__tick',
        mark.isActive && 'is-active',
        boost === MAX_BOOST && 'is-hot',
      )}
      tabIndex={mark.isTabStop ? 0 : -1}
      style={{ top, '--tick-boost': `${boost}px` } as CSSProperties}
      aria-label={getTickLabel(tick)}
      onPointerEnter={show}
      onFocus={show}
      onPointerLeave={onLeave}
      onBlur={onLeave}
      onClick={() => mark.onNavigate(tick.entry.rowId)}
    />
  );
});

function Outline({
  prompts,
  activePrompt,
  describe,
  onNavigate,
}: {
  prompts: readonly UserTranscriptRow[];
  activePrompt: string | null;
  describe(promptKey: string): string;
  onNavigate(rowKey: string): void;
}) {
  const viewport = useRef<HTMLElement>(null);
  const [{ height, scrollTop }, readView] = useOutlineView(viewport);
  const { previewedIndex, keepPreview, showPreview, hidePreviewSoon } = useTickPreview();
  // Depends on the identity of `prompts`, which the prompt selector preserves while an answer
  // grows. A new array would convert the Markdown of the previews again and render all marks.
  const ticks = useMemo(() => createTicks(prompts), [prompts]);
  const rail = calculateMinimapSize(ticks.length, height);
  const activePlace = prompts.findIndex(({ rowId }) => rowId === activePrompt);
  // A cluster is active if it contains the active prompt. If the marks begin at prompts 0, 3 and
  // 6, prompt 4 activates the second mark. The result is -1 if no prompt is active.
  const active = activePlace < 0 ? -1 : ticks.findLastIndex(({ first }) => first <= activePlace);

  const showTick = useCallback((tickTop: number) => {
    // Reads the position from the element instead of the state, so that this callback doesn't
    // change with each scroll event.
    const { scrollTop = 0, clientHeight = 0 } = viewport.current ?? {};
    const top = findMinimapScrollTopForTick(tickTop, scrollTop, clientHeight);
    if (top !== null) viewport.current?.scrollTo({ top, behavior: 'smooth' });
  }, []);
  const show = useCallback(
    (index: number, top: number) => {
      showTick(top);
      showPreview(index);
    },
    [showTick, showPreview],
  );
  const activeTop = ticks[active] && ticks[active].top + rail.inset;
  // Runs when the active mark's position changes, not on each render, so it doesn't undo the
  // user's own scrolling of the outline.
  useEffect(() => {
    if (activeTop !== undefined) showTick(activeTop);
  }, [activeTop, showTick]);

  // Also undefined if the index no longer exists because there are fewer marks now; the preview
  // then disappears.
  const previewedTick = previewedIndex === null ? undefined : ticks[previewedIndex];
  const previewTop =
    previewedTick && calculatePromptPreviewTop(previewedTick.top + rail.inset, scrollTop, height);
  // If mark 10 is previewed, it gets 3, marks 9 and 11 get 2, marks 8 and 12 get 1, and the others
  // get 0.
  const boostAt = (index: number) =>
    previewedIndex === null ? 0 : Math.max(0, MAX_BOOST - Math.abs(index - previewedIndex));
  // The overflow attributes are left out within 1px of an edge. A rail of 1496px in a viewport of
  // 600px has 896px below it at scroll position 0, so only the bottom one is set.
  return (
    <div
      className="chat-minimap"
      data-overflow-top={scrollTop > 1 || undefined}
      data-overflow-bottom={rail.height - height - scrollTop > 1 || undefined}
    >
      <nav
        ref={viewport}
        className="chat-minimap__viewport"
        aria-label="Conversation outline"
        onScroll={readView}
        onKeyDown={moveFocus}
      >
        <div className="chat-minimap__rail" style={{ height: rail.height }}>
          {ticks.map((tick, index) => (
            <Mark
              // biome-ignore lint/suspicious/noArrayIndexKey: IDs would move all marks when older prompts load
              key={index}
              tick={tick}
              place={index}
              top={tick.top + rail.inset}
              boost={boostAt(index)}
              isActive={index === active}
              isTabStop={index === Math.max(0, active)}
              onShow={show}
              onLeave={hidePreviewSoon}
              onNavigate={onNavigate}
            />
          ))}
        </div>
      </nav>
      {previewedTick && previewTop !== undefined && (
        <button
          type="button"
          className="chat-minimap__preview"
          // Shifts the preview up in proportion to its position, so that it never extends beyond the minimap.
          style={{ top: previewTop, translate: `0 ${(-100 * previewTop) / height}%` }}
          tabIndex={-1}
          onPointerEnter={keepPreview}
          onPointerLeave={hidePreviewSoon}
          onClick={() => onNavigate(previewedTick.entry.rowId)}
        >
          {previewedTick.clusterSize > 1 && <small>{previewedTick.clusterSize} messages</small>}
          <b>{previewedTick.preview || 'Message'}</b>
          <span>{describe(previewedTick.entry.rowId)}</span>
        </button>
      )}
    </div>
  );
}

/**
 * The parent renders whenever the rows or the scroll state change. The outline is skipped unless
 * one of its four props is a different value.
 */
const MemoizedOutline = memo(Outline);

/** Shows a mark for each prompt of a long conversation, beside the transcript. */
export function ConversationMinimap({
  messages,
  scrollState,
  scrollContainerRef,
  onNavigateSection,
  newest: getCurrentRow = returnUnchanged,
}: ConversationMinimapProps) {
  const { activeSectionId, isLong } = useSyncExternalStore(
    scrollState.subscribe,
    scrollState.getSnapshot,
  );
  // React calls `createPromptSelector` as the initializer and keeps the selector it returns, so
  // its cached array survives from render to render.
  const [selectPrompts] = useState(createPromptSelector);
  const prompts = selectPrompts(messages);
  const hasRoom = useHasRoom(scrollContainerRef);
  const latest = useLatest({ messages, getCurrentRow });
  // Stays the same function while an answer grows, so that the memoized outline isn't rendered again.
  const describe = useCallback(
    (promptKey: string) => {
      // Read when a preview is rendered, so the text comes from the rows as they are at that
      // moment.
      const current = latest();
      return getAnswerPreview(current.messages.map(current.getCurrentRow), promptKey);
    },
    [latest],
  );
  // Must stay below the hooks, because React needs them to run in the same order in each render.
  if (prompts.length < 2 || !isLong || !hasRoom) return null;
  return (
    <MemoizedOutline
      prompts={prompts}
      activePrompt={findPrecedingPromptKey(messages, activeSectionId)}
      describe={describe}
      onNavigate={onNavigateSection}
    />
  );
}
