/*
 * Draws the first letter from a curve and three circles and sets the remaining letters as SVG text
 * beside it.
 */
import type { SVGAttributes } from 'react';
import { classNames } from './class-names';

/** The product's name, with its logo as the first letter. */
export function Wordmark({ className, ...attributes }: SVGAttributes<SVGSVGElement>) {
  // The caller's attributes come last and can replace the role or label, whereas `className` is
  // merged and keeps `wordmark`.
  return (
    <svg
      viewBox="0 0 216 64"
      role="img"
      aria-label="Vostrel"
      className={classNames('wordmark', className)}
      {...attributes}
    >
      <path
        d="M9 16c0 14.5 6 22.5 17.5 29.5C38 38.5 44 30.5 44 16"
        fill="none"
        stroke="currentColor"
        strokeWidth="6.6"
        strokeLinecap="round"
      />
      <circle cx="9" cy="16" r="5.6" fill="currentColor" />
      <circle cx="44" cy="16" r="5.6" fill="currentColor" />
      <circle cx="26.5" cy="44.5" r="7" className="wordmark__dot" />
      <text x="52" y="51" className="wordmark__text">
        ostrel
      </text>
    </svg>
  );
}
