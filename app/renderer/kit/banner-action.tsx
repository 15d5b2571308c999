import type { ReactNode } from 'react';
import { Button } from './button';

export type BannerAction = {
  label: ReactNode;
  onClick: () => void;
  disabled?: boolean;
  variant?: 'link' | 'primary' | 'secondary';
  size?: 'xs' | 'sm';
  /** The address that the browser shows for a link. A click doesn't open it, but only calls `onClick`. */
  href?: string;
  expanded?: boolean;
  /** The id of the element that the action opens and closes. */
  controls?: string;
};

export type BannerActions = {
  disclosure?: BannerAction;
  primary?: BannerAction;
  secondary?: BannerAction;
};

const isLink = (action: BannerAction) => (action.variant ?? 'link') === 'link';

/**
 * Sorts a banner's actions for display. On the title's line, links come before buttons. On a line of their own, buttons
 * come first.
 */
export function orderBannerActions(
  { disclosure, primary, secondary }: BannerActions,
  multiline: boolean,
): BannerAction[] {
  const existingActions = [disclosure, primary, secondary].filter((action) => action !== undefined);
  const links = existingActions.filter(isLink);
  const buttons = existingActions.filter((action) => !isLink(action));
  return multiline ? [...buttons, ...links] : [...links, ...buttons];
}

export function BannerActionControl({ action }: { action: BannerAction }) {
  const { label, onClick, disabled, size, href, expanded, controls } = action;
  const state = { 'aria-expanded': expanded, 'aria-controls': controls };
  if (href !== undefined && !disabled) {
    return (
      <a
        {...state}
        href={href}
        className={isLink(action) ? 'error-banner__link' : 'button error-banner__action'}
        data-variant={action.variant === 'primary' ? 'default' : 'outline'}
        data-size={size ?? 'default'}
        onClick={(event) => {
          event.preventDefault();
          onClick();
        }}
      >
        {label}
      </a>
    );
  }
  if (isLink(action)) {
    return (
      <button
        {...state}
        type="button"
        className="error-banner__link"
        disabled={disabled}
        onClick={onClick}
      >
        {label}
      </button>
    );
  }
  return (
    <Button
      {...state}
      variant={action.variant === 'primary' ? 'default' : 'outline'}
      size={size ?? 'default'}
      className="error-banner__action"
      disabled={disabled}
      onClick={onClick}
    >
      {label}
    </Button>
  );
}
