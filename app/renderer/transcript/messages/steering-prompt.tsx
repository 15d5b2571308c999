import { CornerDownRight } from 'lucide-react';
import type { UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { Icon } from '../../kit';
import { useTranscriptActions } from './transcript-actions';
import { UserMessage } from './user-message';
import './steering-prompt.css';

/** A prompt where the agent has heard it, in the middle of its work. */
export function SteeringPrompt({ prompt }: { prompt: UserTranscriptRow }) {
  // Otherwise its author stands there.
  const { resolvePromptAuthor } = useTranscriptActions();
  return (
    <div className="steering-prompt">
      {!resolvePromptAuthor && (
        <span className="trace-row__node">
          <Icon icon={CornerDownRight} />
        </span>
      )}
      <UserMessage row={prompt} />
    </div>
  );
}
