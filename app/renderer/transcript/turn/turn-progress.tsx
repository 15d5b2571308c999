/*
 * Shows a turn as a header with its duration, followed by its blocks in order. TurnProgress sorts
 * the blocks, derives whether the turn is running, and holds the single open state that the header
 * toggles and that all collapsible blocks and separators follow. Each block passes through the
 * memoized ProgressBlock to renderTimelineBlock, so that an update renders only the blocks whose
 * props have changed.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { Fragment, memo, useCallback, useMemo, useState } from 'react';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import type { PromptDuringAnswer } from '../../conversation/rows/transcript-row';
import { classNames, Icon, useElapsedTime } from '../../kit';
import { CollapseRegion } from './collapse-region';
import {
  type BlockRenderContext,
  renderTimelineBlock,
  type TurnRenderContext,
} from './render-timeline-block';
import {
  isTurnRunning,
  type MessageStatus,
  resolveTurnStatus,
  turnDurationText,
  turnStatusHeaderText,
  turnStatusLiveText,
} from './turn-status';
import { useStableReferences } from './use-stable-parts';
import './turn-progress.css';

const CHEVRON_SIZE = 14;

interface TurnProgressHeaderProps {
  blocks: readonly TimelineBlock[];
  startedAt?: number | null;
  completedAt?: number | null;
  isRunning: boolean;
  isAsked: boolean;
  messageStatus?: MessageStatus;
  isOpen: boolean;
  onToggle(): void;
}

/** The line with the turn's duration. It is a component of its own, because it is rendered again every second. */
function TurnProgressHeader({
  blocks,
  startedAt,
  completedAt,
  isRunning,
  isAsked,
  messageStatus,
  isOpen,
  onToggle,
}: TurnProgressHeaderProps) {
  // The hook must run on each render, so a turn that isn't running passes null as its start
  // instead of skipping the call.
  const elapsed = useElapsedTime(isRunning ? startedAt : null, 0, isAsked);
  // After the end, the duration is fixed by the two timestamps. It is empty if one of them is
  // missing, and the header then says that the time is unavailable.
  const duration = isRunning ? elapsed : turnDurationText(startedAt, completedAt);
  const status = resolveTurnStatus(blocks, isRunning, messageStatus);
  return (
    <>
      <button
        type="button"
        className="turn-progress__header"
        aria-expanded={isOpen}
        data-running={status === 'running' && !isAsked ? true : undefined}
        onClick={onToggle}
      >
        <span className="turn-progress__status tabular-figures">
          {turnStatusHeaderText(status, duration)}
        </span>
        <Icon
          icon={isOpen ? ChevronDown : ChevronRight}
          size={CHEVRON_SIZE}
          className="trace__chevron"
        />
      </button>
      <span className="visually-hidden" aria-live="polite" aria-atomic="true">
        {turnStatusLiveText(status)}
      </span>
    </>
  );
}

/** The line below the agent's steps. It collapses together with them, so that the answer below doesn't jump twice. */
const Separator = ({ isOpen }: { isOpen: boolean }) => (
  <CollapseRegion open={isOpen}>
    <hr className="turn-progress__rule" />
  </CollapseRegion>
);

/**
 * Traces and intermediate text collapse. Final text and all other kinds stay visible after the
 * turn has ended.
 */
const isCollapsible = ({ kind, scope }: TimelineBlock) =>
  kind === 'assistant_trace' || (kind === 'markdown' && scope === 'intermediate');

interface ProgressBlockProps extends BlockRenderContext {
  block: TimelineBlock;
  isOpen: boolean;
  onReveal(): void;
}

const ProgressBlock = memo(function ProgressBlock({
  block,
  isOpen,
  onReveal,
  ...facts
}: ProgressBlockProps) {
  const view = renderTimelineBlock(block, facts);
  // A block without a view gets no wrapper, so it leaves no empty element behind.
  if (!view) return null;
  return isCollapsible(block) ? (
    <div data-turn-progress-tier="collapsible">
      <CollapseRegion open={isOpen} onReveal={onReveal}>
        {view}
      </CollapseRegion>
    </div>
  ) : (
    <div data-turn-progress-tier="always" data-kind={block.kind}>
      {view}
    </div>
  );
});

export interface TurnProgressProps extends TurnRenderContext {
  blocks: readonly TimelineBlock[];
  startedAt?: number | null;
  completedAt?: number | null;
  hasFollowingOutput?: boolean;
  turnRunning?: boolean;
  /** Whether the user is currently being asked to allow this access. */
  isAsked?: boolean;
  messageStatus?: MessageStatus;
  steering?: readonly PromptDuringAnswer[];
}

/**
 * Shows the agent's steps before its answer. The steps are visible while the agent is working, and are then collapsed
 * to a single line.
 */
export function TurnProgress({
  blocks,
  startedAt,
  completedAt,
  hasFollowingOutput = false,
  turnRunning = false,
  isAsked = false,
  messageStatus,
  steering,
  artifactMetadata,
  onRetry,
}: TurnProgressProps) {
  // toSorted returns a copy, which leaves the caller's array unchanged, and keeps blocks with
  // equal order in their given sequence. Unchanged blocks then get their earlier identity back,
  // without which ProgressBlock would render them all again.
  const sorted = useStableReferences(
    useMemo(() => blocks.toSorted((a, b) => a.order - b.order), [blocks]),
  );
  const isRunning = isTurnRunning(turnRunning, messageStatus, completedAt);
  // An interrupted turn stays open until output follows it. Other turns are meant to be open only
  // while they run.
  const shouldBeOpen = isRunning || (messageStatus === 'interrupted' && !hasFollowingOutput);
  const [wasMeantToBeOpen, setWasMeantToBeOpen] = useState(shouldBeOpen);
  const [isOpen, setIsOpen] = useState(shouldBeOpen);
  // Never updated, so a turn that was open when first shown keeps the class “is-followed” after it
  // collapses.
  const [wasOpenAtFirst] = useState(shouldBeOpen);
  // A stable function, because a new one on each render would defeat the memo of ProgressBlock.
  const openSteps = useCallback(() => setIsOpen(true), []);
  // Runs only when the intended state flips, so a choice the user made by clicking the header
  // survives updates in between. Setting state during rendering makes React start over before it
  // shows the outdated state. The first setter is what ends this: without it, the condition would
  // stay true and rendering would loop.
  if (shouldBeOpen !== wasMeantToBeOpen) {
    setWasMeantToBeOpen(shouldBeOpen);
    setIsOpen(shouldBeOpen);
  }
  // Must stay below the hooks, because a turn can start without blocks and receive some later.
  if (sorted.length === 0) return null;
  // Removed here rather than before sorting, so that a to-do list still counts for the header's
  // status but can't come between two blocks when separators are placed.
  const visibleBlocks = sorted.filter(({ kind }) => kind !== 'todo_list');
  return (
    <section
      className={classNames('turn-progress', wasOpenAtFirst && 'is-followed')}
      data-open={isOpen}
      data-running={isRunning}
    >
      <TurnProgressHeader
        blocks={sorted}
        startedAt={startedAt}
        completedAt={completedAt}
        isRunning={isRunning}
        isAsked={isAsked}
        messageStatus={messageStatus}
        isOpen={isOpen}
        onToggle={() => setIsOpen(!isOpen)}
      />
      {visibleBlocks.map((block, index) => {
        const previousBlock = visibleBlocks[index - 1];
        // Marks the change from steps to visible content: trace, intermediate text, final text
        // gives one line, before the final text. The first block has no predecessor and so never
        // gets one.
        const needsSeparator =
          previousBlock && isCollapsible(previousBlock) && !isCollapsible(block);
        return (
          <Fragment key={block.block_id}>
            {needsSeparator && <Separator isOpen={isOpen} />}
            <ProgressBlock
              block={block}
              isOpen={isOpen}
              onReveal={openSteps}
              prompt={steering?.find(({ blockId }) => blockId === block.block_id)?.prompt}
              artifactMetadata={artifactMetadata}
              onRetry={onRetry}
            />
          </Fragment>
        );
      })}
      {hasFollowingOutput && visibleBlocks.some(isCollapsible) && <Separator isOpen={isOpen} />}
    </section>
  );
}
