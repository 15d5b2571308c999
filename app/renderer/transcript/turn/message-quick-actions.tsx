import { useMemo } from 'react';
import { finalAnswerText } from '../../conversation/rows/final-answer';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import { CopyButton } from '../copy-button';
import './response-footer.css';

const COPIED_MS = 2000;
// Created once, because creating a formatter is much slower than using it.
const clock = new Intl.DateTimeFormat([], { hour: '2-digit', minute: '2-digit' });

interface MessageQuickActionsProps {
  timelineBlocks: readonly TimelineBlock[];
  /** The time that is shown for the answer, in milliseconds since 1970. */
  createdAt?: number | null;
}

export function MessageQuickActions({ timelineBlocks, createdAt }: MessageQuickActionsProps) {
  const text = useMemo(() => finalAnswerText(timelineBlocks)?.text ?? '', [timelineBlocks]);
  const time = createdAt ? new Date(createdAt) : null;
  return (
    <div className="message-quick-actions">
      <CopyButton
        text={text}
        label="Copy response"
        copiedLabel="Copied"
        tooltipSide="bottom"
        resetDelayMs={COPIED_MS}
        disabled={!text}
      />
      {time && <time dateTime={time.toISOString()}>{clock.format(time)}</time>}
    </div>
  );
}
