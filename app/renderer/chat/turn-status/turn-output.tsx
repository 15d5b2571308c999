/*
 * Renders the agent's text as Markdown in a scrolling box that follows the end of the text. When
 * the displayed text changes, the layout effect scrolls down if following is on. Scroll events
 * switch following on or off, which also decides whether the button for returning to the end is
 * offered.
 */
import { ArrowDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { Icon } from '../../kit';
import { MarkdownContent } from '../../transcript/markdown/markdown-content';
import { useTranscriptActions } from '../../transcript/messages/transcript-actions';
import { ChatLatestButton } from '../../transcript/scrolling/chat-latest-button';
import { useThrottledValue } from './use-throttled-value';

const TEXT_PACE = { everyMs: 250 };
/**
 * The distance from the end, in pixels, that still counts as being at the end. With a scrollHeight
 * of 1000 and a clientHeight of 300, a scrollTop of 676 leaves 24 and keeps following, while 675
 * leaves 25 and stops it.
 */
const NEAR_END = 24;

/** Shows the text that the agent has written so far, and scrolls along with it until the user scrolls up. */
export function AgentOutput({
  text,
  isStreaming: isStreamingText,
}: {
  text: string;
  isStreaming: boolean;
}) {
  const { onOpenDocument, onOpenFile, projectPath, fileExists } = useTranscriptActions();
  const throttled = useThrottledValue(text, TEXT_PACE);
  // When streaming ends, the full text appears at once instead of waiting for the rest of the 250
  // ms pause.
  const shown = isStreamingText ? throttled.shown : text;
  const body = useRef<HTMLDivElement>(null);
  const [isFollowing, setIsFollowing] = useState(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must scroll again whenever the text grows
  useLayoutEffect(() => {
    if (isFollowing) body.current?.scrollTo({ top: body.current.scrollHeight });
  }, [isFollowing, shown]);
  return (
    <div className="turn-output">
      <div
        ref={body}
        className="turn-output__body"
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) =>
          setIsFollowing(scrollHeight - scrollTop - clientHeight <= NEAR_END)
        }
      >
        {shown ? (
          <MarkdownContent
            content={shown}
            isGrowing={isStreamingText}
            onOpenDocument={onOpenDocument}
            onOpenFile={onOpenFile}
            projectPath={projectPath}
            fileExists={fileExists}
          />
        ) : (
          <p>No assistant output yet.</p>
        )}
      </div>
      <ChatLatestButton
        open={!isFollowing}
        title="Scroll to bottom"
        aria-label="Scroll to bottom"
        onClick={() => setIsFollowing(true)}
      >
        <Icon icon={ArrowDown} size={16} />
      </ChatLatestButton>
    </div>
  );
}
