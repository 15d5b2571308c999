/*
 * Lays out the samples page: a titled section holds the samples, and a captioned box holds one
 * state of a component.
 */
import type { ReactNode } from 'react';

/** A section of the samples page, which shows a component in several states. */
export function ComponentSample({
  name,
  note,
  stacked = false,
  children,
}: {
  name: string;
  note?: string;
  /**
   * When false, the attribute is left out entirely. React would otherwise write
   * `data-stacked="false"`, which a CSS selector for the attribute's presence still matches.
   */
  stacked?: boolean;
  children: ReactNode;
}) {
  return (
    <section className="specimen" aria-label={name}>
      <header className="specimen__header">
        <h3 className="specimen__name">{name}</h3>
        {note && <p className="specimen__note">{note}</p>}
      </header>
      <div className="specimen__states" data-stacked={stacked || undefined}>
        {children}
      </div>
    </section>
  );
}

export function State({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="state">
      <div className="state__component">{children}</div>
      <span className="state__label">{label}</span>
    </div>
  );
}
