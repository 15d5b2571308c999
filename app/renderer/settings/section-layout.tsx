import type { ReactNode } from 'react';

/** The heading of a section, with optional controls next to it. */
export function SectionHeader({
  title,
  description,
  leading,
  actions,
}: {
  title: string;
  description: ReactNode;
  /** An element in the margin to the left of the heading. */
  leading?: ReactNode;
  actions?: ReactNode;
}) {
  return (
    <header className="settings__header">
      <div>
        <h1>
          {leading && <span className="settings__leading">{leading}</span>}
          {title}
        </h1>
        <p>{description}</p>
      </div>
      {actions}
    </header>
  );
}

/** A group of related settings within a section. */
export function SettingsBlock({
  title,
  description,
  actions,
  children,
}: {
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section className="settings__block">
      <header>
        <div>
          <h2>{title}</h2>
          {description && <p>{description}</p>}
        </div>
        {actions}
      </header>
      {children}
    </section>
  );
}

/** A row with a setting's title, description and control, separated from other rows by dividers. */
export function SettingRow({
  mark,
  title,
  description,
  details,
  children,
}: {
  mark?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /** Additional lines below the description. */
  details?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <div className="setting">
      {mark && <span className="setting__mark">{mark}</span>}
      <div className="setting__text">
        <h3>{title}</h3>
        {description && <p>{description}</p>}
        {details}
      </div>
      {children}
    </div>
  );
}

/** Shown instead of a list that is empty. */
export function EmptySection({
  title,
  description,
  action,
}: {
  title: string;
  description: string;
  action?: ReactNode;
}) {
  return (
    <div className="settings__block settings__empty">
      <h2>{title}</h2>
      <p>{description}</p>
      {action}
    </div>
  );
}
