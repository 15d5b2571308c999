/*
 * Shows context usage as a small pill with a bar, and the details in a tooltip. A single
 * description, calculated from the usage and the draft, supplies the level, the percentage and the
 * texts for both, so they can't disagree. The component itself holds no limits or thresholds.
 */
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from '../../kit';
import type { ContextUsage } from '../settings/context-usage';
import { describeContextUsage } from './context-usage-description';
import './context-meter.css';

/**
 * Hidden from screen readers, because the percentage also appears as text. It is used directly as
 * a width and must therefore stay between 0 and 100.
 */
const Bar = ({ percent }: { percent: number }) => (
  <span className="u-prompt__context-bar" aria-hidden="true">
    <span style={{ width: `${percent}%` }} />
  </span>
);

/** Shows how full the model's context window is, including the draft. */
export function ContextMeter({
  contextUsage,
  draft,
}: {
  contextUsage?: ContextUsage | null;
  draft: string;
}) {
  // Calculated on each render, so a changed draft is counted immediately.
  const fill = describeContextUsage(contextUsage, draft);
  if (!fill) return null;
  const { level, percent, text, label, title, amount, advice } = fill;
  return (
    <TooltipProvider delayDuration={100}>
      <Tooltip>
        <TooltipTrigger asChild>
          <span
            role="status"
            // biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users need the focus here to see the details
            tabIndex={0}
            aria-label={label}
            className={`u-prompt__context-pill u-prompt__context-pill--${level}`}
          >
            <Bar percent={percent} />
            {text}
          </span>
        </TooltipTrigger>
        <TooltipContent side="top" sideOffset={8} className="u-prompt__context-details">
          <strong>{title}</strong>
          <Bar percent={percent} />
          <span>{percent}% full</span>
          <span>{amount}</span>
          <strong>{advice}</strong>
        </TooltipContent>
      </Tooltip>
    </TooltipProvider>
  );
}
