/*
 * Draws a one-line summary of the current turn with its activity, elapsed time and buttons, and on
 * request the agent's output above it. The rows pass through getTurnStatus on each render, and its
 * result feeds the summary, the timer and the output. While the row is expanded, the newest answer
 * text from the thread is first merged into the rows.
 */
import { ChevronDown, ChevronUp, LoaderCircle, Square } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import { withLatestAnswerText } from '../../conversation/rows/answer-text-changes';
import { useLatestConversationState } from '../../conversation/rows/use-newest-state';
import type { ConversationThreadStore } from '../../conversation/thread/chat-thread';
import {
  Button,
  classNames,
  DotMatrixSpinner,
  formatElapsed,
  Icon,
  useElapsedMilliseconds,
} from '../../kit';
import { AgentOutput } from './turn-output';
import { getTurnStatus, type TurnStatus, type TurnStatusFacts } from './turn-status';
import { useThrottledValue } from './use-throttled-value';
import './turn-status-row.css';

const ACTIVITY_PACE = { everyMs: 1200, fadeMs: 140 };

function Elapsed({ state, startedAt, completedAt }: TurnStatus) {
  const hasEnded = state !== 'running';
  // An ended turn without a completion time passes null for both arguments, because a start time
  // with a null end is what a turn that is still running passes.
  const elapsedMs = useElapsedMilliseconds(
    hasEnded && !completedAt ? null : startedAt,
    hasEnded ? completedAt : null,
  );
  // An unknown duration becomes an empty string, which selects the shorter texts below, such as
  // 'Failed' without a time.
  const duration = elapsedMs === null ? '' : formatElapsed(elapsedMs);
  const texts = {
    running: `Working for ${duration || '0s'}`,
    canceled: duration ? `Canceled after ${duration}` : 'Canceled',
    failed: duration ? `Failed after ${duration}` : 'Failed',
    completed: duration ? `Finished in ${duration}` : 'Finished',
  };
  return <span className="turn-status-row__elapsed tabular-figures">{texts[state]}</span>;
}

/**
 * The caller's props are spread last, so they win over the defaults. The name is taken out first
 * and serves as both tooltip and accessible label.
 */
const RowButton = ({ name, ...button }: ComponentProps<typeof Button> & { name: string }) => (
  <Button
    variant="ghost"
    size="icon-sm"
    className="icon-button"
    title={name}
    aria-label={name}
    {...button}
  />
);

interface TurnStatusRowProps extends TurnStatusFacts {
  thread: Pick<ConversationThreadStore, 'readState' | 'subscribe'>;
  /** Stops the turn. Absent if there is nothing to stop. */
  onStop?(): void;
}

/** Shows the status of the current turn while the side panel covers the transcript. */
export function TurnStatusRow({ thread, onStop, ...facts }: TurnStatusRowProps) {
  const [isExpanded, setIsExpanded] = useState(false);
  const newest = useLatestConversationState(thread, isExpanded);
  const rows = isExpanded ? facts.rows.map((row) => withLatestAnswerText(row, newest)) : facts.rows;
  const status = getTurnStatus({ ...facts, rows });
  // The failure is empty while the turn runs, so an error replaces the activity line only after
  // the turn has ended.
  const { state, activity, failure, answer } = status;
  const throttled = useThrottledValue(activity, ACTIVITY_PACE);
  const isRunning = state === 'running';
  // The activity of a turn in preparation appears immediately. The throttled value could keep
  // showing the previous turn's text for up to 1200 ms plus the 140 ms fade.
  const line = facts.pendingTurn ? activity : throttled.shown;
  // While the turn is being stopped, the button stays in place but loses its click handler, so
  // another click can't call onStop again.
  const { isStopping } = facts;
  return (
    <section
      aria-label="Current turn"
      className={classNames('turn-status-row', isExpanded && 'is-expanded')}
      data-state={state}
    >
      {isExpanded && <AgentOutput text={answer} isStreaming={isRunning} />}
      <div className="turn-status-row__summary">
        {isRunning ? <DotMatrixSpinner size={14} /> : <i className="turn-status-row__dot" />}
        <span
          aria-live="polite"
          className={classNames(
            'turn-status-row__activity',
            throttled.isFading && !facts.pendingTurn && 'is-fading',
          )}
        >
          {failure || line}
        </span>
        <Elapsed {...status} />
        <RowButton
          name={isExpanded ? 'Collapse turn output' : 'Expand turn output'}
          aria-expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
        >
          <Icon icon={isExpanded ? ChevronDown : ChevronUp} size={14} />
        </RowButton>
        {isRunning && onStop && (
          <RowButton
            name={isStopping ? 'Stopping…' : 'Stop working'}
            aria-disabled={isStopping}
            onClick={isStopping ? undefined : onStop}
          >
            {isStopping ? (
              <Icon icon={LoaderCircle} size={14} className="is-spinning" />
            ) : (
              <Icon icon={Square} size={12} className="turn-status-row__stop" />
            )}
          </RowButton>
        )}
      </div>
    </section>
  );
}
