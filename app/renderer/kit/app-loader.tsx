import type { ReactNode } from 'react';
import appIcon from '../../../build/icon.svg';

export type AppLoaderProps = {
  /** Whether the sign-in screen appears next. If so, no progress bar is shown. */
  authIntro?: boolean;
  /** Content to show instead of the progress bar. */
  children?: ReactNode;
};

/** The screen that is shown while the application is loading. */
export function AppLoader({ authIntro = false, children }: AppLoaderProps) {
  if (authIntro) {
    return (
      <div
        role="status"
        aria-live="polite"
        aria-label="Preparing Vostrel"
        className="app-loader window-drag-region"
      />
    );
  }
  const icon = <img src={appIcon} alt="" width={64} height={64} draggable={false} />;
  if (children) {
    return (
      <div className="app-loader">
        {icon}
        {children}
      </div>
    );
  }
  return (
    <div role="status" aria-live="polite" aria-label="Loading Vostrel" className="app-loader">
      {icon}
      <div className="app-loader__track">
        <div className="app-loader__bar" />
      </div>
    </div>
  );
}
