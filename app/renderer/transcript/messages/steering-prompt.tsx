/*
 * Wraps a user message for display inside a turn. The wrapper carries the row's ID as
 * `data-prompt-key` and is marked as the target while the highlighted key from the context equals
 * that ID.
 */
import { CornerDownRight } from 'lucide-react';
import { useContext } from 'react';
import type { UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { classNames, Icon } from '../../kit';
import { HighlightedKeyContext } from '../scrolling/highlighted-key';
import { useTranscriptActions } from './transcript-actions';
import { UserMessage } from './user-message';
import './steering-prompt.css';

/** Shows a prompt that was sent during the turn, at the point where the agent received it. */
export function PromptSentDuringTurn({ prompt }: { prompt: UserTranscriptRow }) {
  // Used only as a sign of whether authors can be resolved. If they can, the arrow icon is left
  // out.
  const { resolvePromptAuthor } = useTranscriptActions();
  const isTarget = useContext(HighlightedKeyContext) === prompt.rowId;
  return (
    <div
      className={classNames('steering-prompt', isTarget && 'is-target')}
      data-prompt-key={prompt.rowId}
    >
      {!resolvePromptAuthor && (
        <span className="trace-row__node">
          <Icon icon={CornerDownRight} />
        </span>
      )}
      <UserMessage row={prompt} />
    </div>
  );
}
