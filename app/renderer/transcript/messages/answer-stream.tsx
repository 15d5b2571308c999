import { useMemo } from 'react';
import { selectableRegion } from '../../conversation/pills/selectable-region';
import { stripToolActivityMarkup } from '../../conversation/rows/tool-activity-markup';
import { classNames } from '../../kit';
import { MarkdownContent } from '../markdown/markdown-content';
import { assistantErrorFromText } from './assistant-error';
import { AssistantErrorCard } from './assistant-error-card';
import { useTranscriptActions } from './transcript-actions';
import type { TurnText } from './turn-view';
import { useWordReveal } from './use-word-reveal';

interface AnswerStreamProps {
  text: TurnText;
  /** More of it is still to come. */
  isStreaming: boolean;
  onRetry?: () => Promise<void>;
}

/** A text of the agent, which can still be growing. */
export function AnswerStream({ text, isStreaming, onRetry }: AnswerStreamProps) {
  const { onOpenDocument, onOpenFile, projectPath, fileExists, onOpenSettings } =
    useTranscriptActions();
  const revealed = useWordReveal(text.text, isStreaming);
  const shown = useMemo(() => stripToolActivityMarkup(revealed), [revealed]);
  const error = useMemo(
    () => (text.mayTellError && !isStreaming ? assistantErrorFromText(shown) : null),
    [text.mayTellError, isStreaming, shown],
  );
  const content = error ? error.preamble : shown;
  return (
    <div
      className={classNames('answer-stream', isStreaming && 'answer-stream--active')}
      aria-busy={isStreaming || undefined}
      {...selectableRegion(text.blockId, text.sourceKind)}
    >
      {content && (
        <MarkdownContent
          content={content}
          isGrowing={isStreaming}
          onOpenDocument={onOpenDocument}
          onOpenFile={onOpenFile}
          projectPath={projectPath}
          fileExists={fileExists}
        />
      )}
      {error && (
        <AssistantErrorCard parsed={error} onOpenSettings={onOpenSettings} onRetry={onRetry} />
      )}
    </div>
  );
}
