import type { ReactNode } from 'react';
import { ContextMeter } from './models/context-meter';
import type { ContextUsage } from './settings/context-usage';

interface ComposerFooterProps {
  children?: ReactNode;
  contextUsage?: ContextUsage | null;
  draft: string;
}

/** The line below the composer, or below the agent's question that replaces it. */
export const ComposerFooter = ({ children, ...usage }: ComposerFooterProps) => (
  <div className="u-prompt__footer">
    {children ?? <span />}
    <ContextMeter {...usage} />
  </div>
);
