import type { HTMLAttributes, ReactNode } from 'react';
import { classNames } from '../kit';
import { LoginColumn, type LoginColumnProps } from './login-column';

export interface LoginLayoutProps
  extends Omit<HTMLAttributes<HTMLElement>, 'title'>,
    LoginColumnProps {
  footer?: ReactNode;
  /**
   * Whether the parts of the page appear one after the other when it opens. The page then also has a light effect that
   * follows the mouse pointer.
   */
  hasEntranceAnimation?: boolean;
}

/** The layout of all pages that are shown before the application. */
export function LoginLayout({
  title,
  icon,
  entries,
  footer,
  hasEntranceAnimation = false,
  ...attributes
}: LoginLayoutProps) {
  return (
    <main
      {...attributes}
      className={classNames(
        'login',
        'window-drag-region',
        hasEntranceAnimation && 'login--entering',
      )}
    >
      {hasEntranceAnimation && (
        <div className="login__light" aria-hidden="true">
          <div className="login__spotlight" />
          <div className="login__dither" />
        </div>
      )}
      <LoginColumn title={title} icon={icon} entries={entries} />
      <div className="login__footer">{footer}</div>
    </main>
  );
}
