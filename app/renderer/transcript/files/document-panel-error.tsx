/*
 * Shows a message as an alert, which screen readers announce.
 */
import type { ReactNode } from 'react';

export function DocumentPanelError({ children }: { children: ReactNode }) {
  return (
    <p className="document-panel__error" role="alert">
      {children}
    </p>
  );
}
