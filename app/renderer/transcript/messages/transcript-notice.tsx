/*
 * Renders notices as polite status regions, so that screen readers announce them without
 * interrupting. The model change notice is built on the general one and passes no alert ID.
 */
import type { ReactNode } from 'react';
import { ProviderLogo } from '../../kit';
import './transcript-notice.css';

interface TranscriptNoticeProps {
  /**
   * If missing, React leaves out the `data-alert-id` attribute.
   */
  alertId?: string;
  children: ReactNode;
}

/** A message between two turns. */
export const TranscriptNotice = ({ alertId, children }: TranscriptNoticeProps) => (
  <div role="status" aria-live="polite" className="model-change-notice" data-alert-id={alertId}>
    {children}
  </div>
);

interface ModelChangeNoticeProps {
  label: string;
  provider?: string;
}

export const ModelChangeNotice = ({ label, provider }: ModelChangeNoticeProps) => (
  <TranscriptNotice>
    Model changed to{' '}
    <span className="model-change-notice__model" title={label}>
      <ProviderLogo provider={provider} size={16} />
      {label}
    </span>
  </TranscriptNotice>
);
