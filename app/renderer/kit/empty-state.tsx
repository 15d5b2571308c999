/*
 * Renders a placeholder with a picture, a title and an optional description and actions. The
 * picture follows the pointer through CSS custom properties that the event handlers write directly
 * to the element, so moving the pointer causes no rendering.
 */
import type { PointerEvent, ReactNode } from 'react';
import { classNames } from './class-names';
import { type EmptyStateKind, emptyStateArtwork } from './empty-state-artwork';

export type EmptyStateTone = 'normal' | 'warning' | 'error';

/**
 * The order must match that of `values` in `followPointer`, which pairs the two lists by index.
 */
const pointerProperties = [
  '--empty-state-pointer-x',
  '--empty-state-pointer-y',
  '--empty-state-shift-x',
  '--empty-state-shift-y',
];

const clamp = (value: number) => Math.max(0, Math.min(1, value));

/**
 * Stores the pointer's position in style properties instead of React state, which would render the component again with
 * each movement.
 */
function followPointer({ currentTarget: element, clientX, clientY }: PointerEvent<HTMLElement>) {
  const box = element.getBoundingClientRect();
  // 0 is the left edge and 1 the right. In a box 80 px wide, a pointer 60 px from the left gives
  // 0.75.
  const x = clamp((clientX - box.left) / box.width);
  const y = clamp((clientY - box.top) / box.height);
  // The shift is measured from the centre and stays between -2 px and 2 px. For 0.75, the position
  // is 75% and the shift 1 px.
  const values = [`${x * 100}%`, `${y * 100}%`, `${(x - 0.5) * 4}px`, `${(y - 0.5) * 4}px`];
  pointerProperties.forEach((name, index) => {
    element.style.setProperty(name, values[index] ?? null);
  });
}

/** The picture of an empty state, which reacts to the pointer. */
function EmptyStateIllustration({
  kind,
  tone = kind === 'generic-error' ? 'error' : 'normal',
}: {
  kind: EmptyStateKind;
  tone?: EmptyStateTone;
}) {
  const { light, dark } = emptyStateArtwork[kind];
  const picture = { width: 80, height: 80, draggable: false };
  return (
    <div
      aria-hidden="true"
      className={`empty-state__illustration empty-state__illustration--${tone}`}
      onPointerMove={followPointer}
      onPointerLeave={({ currentTarget }) => {
        // Drops the inline values, so that the last position doesn't stick after the pointer has
        // left.
        for (const name of pointerProperties) currentTarget.style.removeProperty(name);
      }}
    >
      <img {...picture} alt="" src={light} className="empty-state__picture--light" />
      <img {...picture} alt="" src={dark} className="empty-state__picture--dark" />
    </div>
  );
}

export type EmptyStateProps = {
  kind: EmptyStateKind;
  /**
   * If it is missing, `generic-error` gets the error tone and other kinds the normal one.
   */
  tone?: EmptyStateTone;
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  className?: string;
};

/** Explains with a picture and a text why there is nothing to show. */
export function EmptyState({
  kind,
  tone,
  title,
  description,
  actions,
  className,
}: EmptyStateProps) {
  return (
    <div className={classNames('empty-state', className)}>
      <EmptyStateIllustration kind={kind} tone={tone} />
      <h3 className="empty-state__title">{title}</h3>
      {description && <p className="empty-state__description">{description}</p>}
      {actions && <div className="empty-state__actions">{actions}</div>}
    </div>
  );
}
