import type { HTMLAttributes, ReactNode } from 'react';
import appIcon from '../../../build/icon.svg';
import { classNames, WindowControls } from '../kit';
import './sign-in.css';

function LoginLogo() {
  return (
    <div className="login__logo">
      <img src={appIcon} alt="Vostrel" width={88} height={88} draggable={false} />
    </div>
  );
}

/** Places are there from the start, so that what is loaded late still arrives in its turn. */
const PLACES = [0, 1, 2, 3];

export interface LoginLayoutProps extends HTMLAttributes<HTMLElement> {
  title: string;
  /** Up to four, below the title: each follows the one before it. */
  entries: ReactNode[];
  footer?: ReactNode;
  /** Lets the parts of the page arrive one after the other, under the light of the pointer. */
  hasEntrance?: boolean;
}

/** The page of everything that comes before the application. */
export function LoginLayout({
  title,
  entries,
  footer,
  hasEntrance = false,
  ...attributes
}: LoginLayoutProps) {
  return (
    <main
      {...attributes}
      className={classNames('login', 'window-drag-region', hasEntrance && 'login--entering')}
    >
      {hasEntrance && (
        <div className="login__light" aria-hidden="true">
          <div className="login__spotlight" />
          <div className="login__dither" />
        </div>
      )}
      <div className="login__controls">
        <WindowControls disableMaximize />
      </div>
      <div className="login__content">
        <LoginLogo />
        <h1 className="login__title">{title}</h1>
        {PLACES.map((place) => (
          <div key={place} className="login__entry">
            {entries[place]}
          </div>
        ))}
      </div>
      <div className="login__footer">{footer}</div>
    </main>
  );
}
