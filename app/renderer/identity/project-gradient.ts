import type { CSSProperties } from 'react';
import dark1 from './artwork/dark-1.svg';
import dark2 from './artwork/dark-2.svg';
import dark3 from './artwork/dark-3.svg';
import dark4 from './artwork/dark-4.svg';
import dark5 from './artwork/dark-5.svg';
import dark6 from './artwork/dark-6.svg';
import light1 from './artwork/light-1.svg';
import light2 from './artwork/light-2.svg';
import light3 from './artwork/light-3.svg';
import light4 from './artwork/light-4.svg';
import light5 from './artwork/light-5.svg';
import light6 from './artwork/light-6.svg';
import { hashText } from './hash-text';

const pictures = {
  1: { light: light1, dark: dark1 },
  2: { light: light2, dark: dark2 },
  3: { light: light3, dark: dark3 },
  4: { light: light4, dark: dark4 },
  5: { light: light5, dark: dark5 },
  6: { light: light6, dark: dark6 },
};

export type ProjectGradientId = keyof typeof pictures;

/** The gradients that a project can have, in the order in which the user can choose them. */
export const projectGradientIds: ProjectGradientId[] = [1, 2, 3, 4, 5, 6];

const isGradient = (id: unknown): id is ProjectGradientId =>
  projectGradientIds.some((known) => known === id);

/**
 * Returns a gradient for items that aren't projects, such as background agents. The same name always gets the same
 * gradient.
 */
export const projectGradientForName = (name: string): ProjectGradientId =>
  projectGradientIds[hashText(name) % projectGradientIds.length] ?? 1;

/**
 * Returns the CSS variables with a project's background and icon color. If this version doesn't know the gradient,
 * because a newer version stored it, uses the first gradient of the list.
 */
export function projectGradientStyle(gradient?: number | null): CSSProperties {
  const id = isGradient(gradient) ? gradient : 1;
  return {
    '--project-bg-light': `url("${pictures[id].light}")`,
    '--project-bg-dark': `url("${pictures[id].dark}")`,
    '--project-icon-color': `var(--project-gradient-${id}-icon)`,
  } as CSSProperties;
}
