import type { ReactNode } from 'react';
import { ContextMeter } from './models/context-meter';
import type { ContextUsage } from './settings/context-usage';

interface ComposerFooterProps {
  /** Where the chat works. */
  children?: ReactNode;
  contextUsage?: ContextUsage | null;
  draft: string;
}

/** The line under the composer, and under the question that stands in its place. */
export const ComposerFooter = ({ children, ...usage }: ComposerFooterProps) => (
  <div className="u-prompt__footer">
    {children ?? <span />}
    <ContextMeter {...usage} />
  </div>
);
