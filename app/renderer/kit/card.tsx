/*
 * Provides the parts of a card as divs, each marked with its own `data-slot`. They share no state
 * and don't check their nesting, so the caller decides which parts appear and in what order.
 */
import type { HTMLAttributes } from 'react';
import { classNames } from './class-names';

type CardPartProps = HTMLAttributes<HTMLDivElement>;

/**
 * `className` is taken out and joined with `card`, because left among the attributes, which are
 * spread last, it would replace that class.
 */
export function Card({ className, ...attributes }: CardPartProps) {
  return <div data-slot="card" className={classNames('card', className)} {...attributes} />;
}

export function CardHeader(attributes: CardPartProps) {
  return <div data-slot="card-header" {...attributes} />;
}

export function CardTitle({ className, ...attributes }: CardPartProps) {
  return (
    <div data-slot="card-title" className={classNames('card__title', className)} {...attributes} />
  );
}

export function CardDescription({ className, ...attributes }: CardPartProps) {
  return (
    <div
      data-slot="card-description"
      className={classNames('card__description', className)}
      {...attributes}
    />
  );
}

export function CardContent(attributes: CardPartProps) {
  return <div data-slot="card-content" {...attributes} />;
}
