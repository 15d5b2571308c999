/*
 * Builds a record of named sections, each showing a sample turn with the chat's own components.
 * The fixed samples go straight into `TurnProgress`, while the long one keeps its blocks in state
 * and replaces them on a timer. Each section gets its own provider with the caller's actions, so
 * it can be placed on a page independently of the others. The turns share one start time, taken
 * when the module loads.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import { type TranscriptActions, TranscriptActionsProvider } from '../messages/transcript-actions';
import { codingAgentsOfTurn } from '../turn/find-coding-agents';
import { MessageQuickActions } from '../turn/message-quick-actions';
import { ResponseModelBadges } from '../turn/response-model-badges';
import { TurnProgress } from '../turn/turn-progress';
import { longTurn, turns } from './turn-samples';

/**
 * Lies 188 seconds before the module loads, so the running turns have already lasted a little over
 * three minutes when they first appear.
 */
const startedAt = Date.now() - 188_000;
const auto = { label: 'Claude Opus 5.5', provider: 'anthropic', effort: 'xhigh' };

/**
 * Shows a long turn in which one tool call changes ten times a second. Each change replaces all blocks, as in a real
 * chat.
 */
function LongTurn() {
  const [blocks, setBlocks] = useState<readonly TimelineBlock[]>(longTurn);
  useEffect(() => {
    let count = 0;
    const timer = setInterval(() => {
      // The copy leaves the shared sample untouched and gives React a new array. Setting the same
      // array again would not cause a rendering.
      const next: TimelineBlock[] = structuredClone(longTurn);
      // This is the very last call of the turn, `src/part-99/file-7.ts`.
      const call = next[0]?.groups?.at(-1)?.tool_calls?.at(-1);
      if (call) Object.assign(call, { status: 'running', status_text: `Reading ${++count}` });
      setBlocks(next);
    }, 100);
    // Without this, the timer would go on after the section has left the page.
    return () => clearInterval(timer);
  }, []);
  return <TurnProgress blocks={blocks} startedAt={startedAt} turnRunning artifactMetadata={null} />;
}

/**
 * The finished turns last 271 seconds, or 4 minutes and 31 seconds.
 */
const ended = { startedAt, completedAt: startedAt + 271_000, artifactMetadata: null };

/** Creates sections that show an agent's steps in running, interrupted and finished turns. */
export const createTurnSamples = (actions: TranscriptActions): Record<string, ReactNode> =>
  Object.fromEntries(
    Object.entries({
      'Running turn': (
        <TurnProgress
          blocks={turns.running}
          startedAt={startedAt}
          turnRunning
          artifactMetadata={null}
        />
      ),
      'Steered turn': (
        <TurnProgress blocks={turns.delegated} messageStatus="interrupted" {...ended} />
      ),
      'Finished turn': (
        <>
          <TurnProgress
            blocks={turns.handedOver}
            messageStatus="completed"
            hasFollowingOutput
            {...ended}
          />
          <footer className="transcript-page__footer">
            <MessageQuickActions timelineBlocks={turns.handedOver} createdAt={startedAt} />
            <ResponseModelBadges
              autoModel={auto}
              codingAgents={codingAgentsOfTurn(turns.delegated)}
            />
          </footer>
        </>
      ),
      'Long turn': <LongTurn />,
    }).map(([name, turn]) => [
      name,
      <TranscriptActionsProvider key={name} value={actions}>
        {turn}
      </TranscriptActionsProvider>,
    ]),
  );
