import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { selectableRegion } from '../../conversation/pills/selectable-region';
import { classNames, observeSize } from '../../kit';
import { MarkdownContent } from '../markdown/markdown-content';
import { useTranscriptActions } from './transcript-actions';

const MOST_CHARACTERS = 700;
const MOST_LINES = 12;
/** The style sheet clips at 220 px; a few more are no reason to. */
const TALL_PX = 228;

export const isLongUserMessage = (content: string): boolean =>
  content.length > MOST_CHARACTERS || content.split(/\r\n|\r|\n/).length > MOST_LINES;

interface PromptBodyProps {
  content: string;
  messageId: string | null;
}

/** The words of a prompt; a long one shows its beginning. */
export function PromptBody({ content, messageId }: PromptBodyProps) {
  const { onOpenDocument, onOpenFile, projectPath } = useTranscriptActions();
  const body = useRef<HTMLDivElement>(null);
  const bodyId = useId();
  const isLong = isLongUserMessage(content);
  const [isTall, setTall] = useState(false);
  const [isExpanded, setExpanded] = useState(false);

  useLayoutEffect(() => {
    const element = body.current;
    if (!element || !isLong) return;
    const measure = () => setTall(element.scrollHeight > TALL_PX);
    measure();
    return observeSize([element], measure);
  }, [isLong]);

  // "Find in chat" says so of what it has found, and then scrolls there.
  useEffect(() => {
    const element = body.current;
    const unfold = () => flushSync(() => setExpanded(true));
    element?.addEventListener('beforematch', unfold);
    return () => element?.removeEventListener('beforematch', unfold);
  }, []);

  return (
    <>
      <div
        ref={body}
        id={bodyId}
        className={classNames(
          'chat-user-message-content',
          isTall && !isExpanded && 'chat-user-message-content--collapsed',
        )}
        {...selectableRegion(
          messageId ? `user-message-body:${messageId}` : 'user-message-body',
          'user_message',
        )}
      >
        <MarkdownContent
          content={content}
          isTyped
          {...{ onOpenDocument, onOpenFile, projectPath }}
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
