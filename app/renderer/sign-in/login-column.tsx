import type { ReactNode } from 'react';
import { Wordmark } from '../kit';
import './sign-in.css';

const PLACES = [0, 1, 2, 3];

export interface LoginColumnProps {
  title: string;
  /** Shown next to the title. */
  icon?: ReactNode;
  /** Up to four items to show below the title, such as buttons. They appear one after the other. */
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
      {PLACES.map((index) => (
        <div key={index} className="login__entry">
          {entries[index]}
        </div>
      ))}
    </div>
  );
}
