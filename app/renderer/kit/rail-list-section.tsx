import type { ReactNode } from 'react';

interface RailListSectionProps {
  label: string;
  count: number;
  /** Beside the label. */
  trailing?: ReactNode;
  children: ReactNode;
}

/** A part of a list in a panel, with how much is in it. */
export function RailListSection({ label, count, trailing, children }: RailListSectionProps) {
  return (
    <section className="rail-list-section" aria-label={label}>
      <h3>
        <span>{label}</span>
        {trailing}
        <small>{count}</small>
      </h3>
      {children}
    </section>
  );
}
