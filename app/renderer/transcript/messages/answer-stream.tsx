import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import { stripToolActivityMarkup } from '../../conversation/rows/tool-activity-markup';
import { classNames } from '../../kit';
import { MarkdownContent } from '../markdown/markdown-content';
import { animateGrowth } from '../scrolling/keep-reading-position';
import { assistantErrorFromText } from './assistant-error';
import { AssistantErrorCard } from './assistant-error-card';
import type { TurnText } from './create-turn-view';
import { useTranscriptActions } from './transcript-actions';
import { useWordReveal } from './use-word-reveal';

const UNFOLDING_MS = 300;

/**
 * When an answer ends, animates the change of its height, because the complete text may need more space. While this
 * hook returns true, the caller must keep rendering the incomplete text, so that its height can be measured first.
 */
function useExpansionAtEnd(
  isStreaming: boolean,
  container: RefObject<HTMLElement | null>,
): boolean {
  const [isGrowing, setIsGrowing] = useState(isStreaming);
  const heightBefore = useRef<number>(undefined);
  if (isStreaming && !isGrowing) setIsGrowing(true);
  useLayoutEffect(() => {
    const element = container.current;
    if (isStreaming || !element) return;
    if (isGrowing) {
      // Measures the height before the complete text is rendered, so that the change can be animated.
      heightBefore.current = element.offsetHeight;
      setIsGrowing(false);
    } else if (heightBefore.current !== undefined) {
      animateGrowth(heightBefore.current, element, UNFOLDING_MS);
      heightBefore.current = undefined;
    }
  }, [isStreaming, isGrowing, container]);
  return isGrowing;
}

interface AnswerStreamProps {
  text: TurnText;
  /** Whether more text can follow. */
  isStreaming: boolean;
  onRetry?: () => Promise<void>;
}

/** Shows a text that the agent writes. The text may still be incomplete. */
export function AnswerStream({ text, isStreaming, onRetry }: AnswerStreamProps) {
  const { onOpenDocument, onOpenFile, projectPath, fileExists, onOpenSettings } =
    useTranscriptActions();
  const container = useRef<HTMLDivElement>(null);
  const isGrowing = useExpansionAtEnd(isStreaming, container);
  const revealed = useWordReveal(text.text, isGrowing);
  const visibleText = useMemo(() => stripToolActivityMarkup(revealed), [revealed]);
  const error = useMemo(
    () => (text.mayTellError && !isGrowing ? assistantErrorFromText(visibleText) : null),
    [text.mayTellError, isGrowing, visibleText],
  );
  const content = error ? error.preamble : visibleText;
  return (
    <div
      ref={container}
      className={classNames('answer-stream', isGrowing && 'answer-stream--active')}
      aria-busy={isGrowing || undefined}
      {...getHtmlAttributesForQuotableText(text.blockId, text.sourceKind)}
    >
      {content && (
        <MarkdownContent
          content={content}
          isGrowing={isGrowing}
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
