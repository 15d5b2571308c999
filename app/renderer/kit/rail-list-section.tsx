import type { ReactNode } from 'react';

interface RailListSectionProps {
  label: string;
  count: number;
  /** Shown next to the label. */
  trailing?: ReactNode;
  children: ReactNode;
}

/** A section of a list in a panel, with the number of its items. */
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
