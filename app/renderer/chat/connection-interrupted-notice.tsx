import { WorkingIndicator } from '../kit';

/** Explains why a running turn makes no visible progress while the connection is lost. */
export const ConnectionInterruptedNotice = () => (
  <WorkingIndicator label="Connection interrupted. Reconnecting automatically." />
);
