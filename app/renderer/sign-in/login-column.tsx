import type { ReactNode } from 'react';
import { Wordmark } from '../kit';
import './sign-in.css';

/** Places are there from the start, so that what is loaded late still arrives in its turn. */
const PLACES = [0, 1, 2, 3];

export interface LoginColumnProps {
  title: string;
  /** Hangs beside the title. */
  icon?: ReactNode;
  /** Up to four, below the title: each follows the one before it. */
  entries: ReactNode[];
}

export function LoginColumn({ title, icon, entries }: LoginColumnProps) {
  return (
    <div className="login__content">
      <Wordmark className="login__logo" />
      <h1 className="login__title">
        {icon}
        {title}
      </h1>
      {PLACES.map((place) => (
        <div key={place} className="login__entry">
          {entries[place]}
        </div>
      ))}
    </div>
  );
}
