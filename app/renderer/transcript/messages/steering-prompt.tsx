import { CornerDownRight } from 'lucide-react';
import { useContext } from 'react';
import type { UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { classNames, Icon } from '../../kit';
import { TargetKeyContext } from '../scrolling/target-key';
import { useTranscriptActions } from './transcript-actions';
import { UserMessage } from './user-message';
import './steering-prompt.css';

/** A prompt where the agent has heard it, in the middle of its work. */
export function SteeringPrompt({ prompt }: { prompt: UserTranscriptRow }) {
  // Otherwise its author stands there.
  const { resolvePromptAuthor } = useTranscriptActions();
  const isTarget = useContext(TargetKeyContext) === prompt.rowId;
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
