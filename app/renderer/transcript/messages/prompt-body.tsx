/*
 * Renders a prompt as Markdown and collapses it if it is long. This takes two checks: the text
 * must exceed a character or line limit, and then the rendered element must be tall enough. Only
 * the second check decides whether the button and the collapsed style appear, so a prompt that
 * passes the first one can still be shown in full. A search can expand the prompt as well.
 */
import { useId, useLayoutEffect, useRef, useState } from 'react';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import { classNames, observeSize } from '../../kit';
import { MarkdownContent } from '../markdown/markdown-content';
import { useExpandForSearch } from '../use-expand-for-search';
import { useTranscriptActions } from './transcript-actions';

const MAX_CHARACTERS = 700;
const MAX_LINES = 12;
/**
 * The minimum height from which a prompt is collapsed. It is slightly more than the height of a collapsed prompt, so
 * that more than a few pixels are hidden.
 */
const MIN_COLLAPSIBLE_PX = 228;

/**
 * Both limits are inclusive: 700 characters on 12 lines are still short, while 12 line breaks make
 * 13 lines and count as long. `\r\n` comes first in the pattern, because otherwise it would count
 * as two line breaks.
 */
export const isLongUserMessage = (content: string): boolean =>
  content.length > MAX_CHARACTERS || content.split(/\r\n|\r|\n/).length > MAX_LINES;

interface PromptBodyProps {
  content: string;
  messageId: string | null;
}

/** Shows the text of a prompt. A long prompt is collapsed at first. */
export function PromptBody({ content, messageId }: PromptBodyProps) {
  const { onOpenDocument, onOpenFile, projectPath, fileExists } = useTranscriptActions();
  const body = useRef<HTMLDivElement>(null);
  const bodyId = useId();
  const isLong = isLongUserMessage(content);
  const [isTall, setTall] = useState(false);
  const [isExpanded, setExpanded] = useState(false);

  // A layout effect measures before the browser paints, so a tall prompt doesn't appear in full
  // for a moment. `scrollHeight` includes content that is cut off, so collapsing the prompt
  // doesn't make it count as short. Short prompts are neither measured nor observed.
  useLayoutEffect(() => {
    const element = body.current;
    if (!element || !isLong) return;
    const measure = () => setTall(element.scrollHeight > MIN_COLLAPSIBLE_PX);
    measure();
    return observeSize([element], measure);
  }, [isLong]);

  useExpandForSearch(body, () => setExpanded(true));

  return (
    <>
      <div
        ref={body}
        id={bodyId}
        className={classNames(
          'chat-user-message-content',
          isTall && !isExpanded && 'chat-user-message-content--collapsed',
        )}
        {...getHtmlAttributesForQuotableText(
          messageId ? `user-message-body:${messageId}` : 'user-message-body',
          'user_message',
        )}
      >
        <MarkdownContent
          content={content}
          isTyped
          {...{ onOpenDocument, onOpenFile, projectPath, fileExists }}
        />
      </div>
      {isTall && (
        <button
          type="button"
          className="chat-user-message__more"
          aria-expanded={isExpanded}
          aria-controls={bodyId}
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? 'Show less' : 'Show more'}
        </button>
      )}
    </>
  );
}
