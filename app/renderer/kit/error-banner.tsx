/*
 * Renders a banner with an icon, a title, optional details and buttons. A layout effect measures
 * whether the title fits on one line beside the buttons, and the result sets both the
 * `data-multiline` attribute and the order of the buttons. A banner with a description skips the
 * measurement and uses the multiline layout. The measurement runs again when the size changes or
 * when the key built from the buttons' labels does.
 */
import { Check, CircleAlert, LoaderCircle, X } from 'lucide-react';
import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { type BannerAction, BannerActionControl, orderBannerActions } from './banner-action';
import { chooseBannerTitleLayout, exceedsOneLine, unmeasuredTitle } from './banner-title-wrap';
import { Button } from './button';
import { classNames } from './class-names';
import { Icon, iconSizes } from './icon';
import { observeSize } from './observe-size';

export type BannerTone = 'error' | 'warning' | 'info' | 'success';

export type ErrorBannerProps = {
  title: ReactNode;
  description?: ReactNode;
  /** Replaces the default icon of the banner's `tone`. */
  icon?: ReactNode;
  action?: BannerAction;
  secondaryAction?: BannerAction;
  /** A button that expands and collapses the children. The caller has to update its `expanded` property. */
  disclosureAction?: BannerAction;
  onDismiss?: () => void;
  tone?: BannerTone;
  /**
   * Shows a spinner in place of the icon, even if the caller has set `icon`.
   */
  loading?: boolean;
  /** The class `error-banner--soft` gives the banner a less prominent look without a border. */
  className?: string;
  alertId?: string;
  children?: ReactNode;
};

/**
 * `layoutKey` must change whenever the banner's buttons change, because the title's width must then be measured again.
 */
function useTitleWraps(
  banner: RefObject<HTMLElement | null>,
  title: RefObject<HTMLElement | null>,
  hasDescription: boolean,
  layoutKey: string,
): boolean {
  const [multiline, setMultiline] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must measure again when the buttons change
  useLayoutEffect(() => {
    const root = banner.current;
    const text = title.current;
    if (hasDescription || !root || !text) return;
    // Each measurement receives the previous layout. A new run of the effect starts from the
    // unmeasured state again.
    let titleLayout = unmeasuredTitle;

    // Returns whether the title is too long for one line. To measure this, briefly switches to the one-line layout.
    const titleWraps = () => {
      // The attribute must be put back by hand. React writes it only when the rendered value
      // changes, so it wouldn't correct a leftover 'false'.
      const currentLayout = root.dataset.multiline;
      root.dataset.multiline = 'false';
      const wraps = exceedsOneLine(text.getBoundingClientRect().height, getComputedStyle(text));
      root.dataset.multiline = currentLayout;
      return wraps;
    };
    const measure = () => {
      const { width } = root.getBoundingClientRect();
      titleLayout = chooseBannerTitleLayout(titleLayout, {
        width,
        title: text.textContent ?? '',
        titleWraps,
      });
      setMultiline(titleLayout.multiline);
    };
    // Measures before the browser paints, so that the banner doesn't first appear in the wrong
    // layout.
    measure();
    // Without `ResizeObserver`, the title is measured only when the effect runs.
    if (typeof ResizeObserver === 'undefined') return;
    return observeSize([root, text], measure);
  }, [hasDescription, layoutKey]);

  return hasDescription || multiline;
}

export function ErrorBanner({
  title,
  description,
  icon,
  action,
  secondaryAction,
  disclosureAction,
  onDismiss,
  tone = 'error',
  loading = false,
  className,
  alertId,
  children,
}: ErrorBannerProps) {
  const banner = useRef<HTMLDivElement>(null);
  const titleText = useRef<HTMLDivElement>(null);
  const described = Boolean(description);
  // Each button keeps its place in the key even if it is missing. With the labels "Details" and
  // "Retry", no secondary action and a dismiss button, the key is "Details|Retry||dismissible". A
  // label that isn't a string counts as empty.
  const layoutKey = [disclosureAction, action, secondaryAction]
    .map((present) => (typeof present?.label === 'string' ? present.label : ''))
    .concat(onDismiss ? 'dismissible' : '')
    .join('|');
  const multiline = useTitleWraps(banner, titleText, described, layoutKey);
  const actions = orderBannerActions(
    { disclosure: disclosureAction, primary: action, secondary: secondaryAction },
    multiline,
  );
  // Names each button by its role instead of its position, so that it stays mounted when the order
  // changes with the layout.
  const getActionKey = (shownAction: BannerAction) => {
    if (shownAction === disclosureAction) return 'disclosure';
    return shownAction === action ? 'primary' : 'secondary';
  };

  // Screen readers announce an error at once, while the other tones wait until the user is idle.
  return (
    <div
      ref={banner}
      role={tone === 'error' ? 'alert' : 'status'}
      aria-live={tone === 'error' ? 'assertive' : 'polite'}
      className={classNames('error-banner', `error-banner--${tone}`, className)}
      data-multiline={multiline}
      data-alert-id={alertId}
    >
      <span
        // A new key replays the animation with which the icon appears.
        key={`${tone}-${loading}`}
        className="error-banner__icon"
        data-custom={(icon !== undefined && !loading) || undefined}
        aria-hidden="true"
      >
        <BannerGlyph tone={tone} loading={loading} icon={icon} />
      </span>
      <div className="error-banner__body">
        <div ref={titleText} className="error-banner__title" data-heading={described || undefined}>
          {title}
        </div>
        {described && <div className="error-banner__description">{description}</div>}
        {disclosureAction && children ? (
          <Disclosure open={disclosureAction.expanded === true}>{children}</Disclosure>
        ) : (
          children
        )}
      </div>
      {actions.length > 0 && (
        <div className="error-banner__actions">
          {actions.map((shownAction) => (
            <BannerActionControl key={getActionKey(shownAction)} action={shownAction} />
          ))}
        </div>
      )}
      {onDismiss && (
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label="Dismiss"
          className="error-banner__dismiss"
          onClick={onDismiss}
        >
          <Icon icon={X} size={iconSizes.sm} />
        </Button>
      )}
    </div>
  );
}

function BannerGlyph({ tone, loading, icon }: Pick<ErrorBannerProps, 'tone' | 'loading' | 'icon'>) {
  if (loading) return <Icon icon={LoaderCircle} size={18} className="is-spinning" />;
  // Only `undefined` selects the default icon. A caller that passes `null` gets no icon.
  if (icon !== undefined) return icon;
  return <Icon icon={tone === 'success' ? Check : CircleAlert} size={18} />;
}

/**
 * The children stay mounted while collapsed, so they keep their state. `inert` then keeps the
 * focus and clicks away from them.
 */
function Disclosure({ open, children }: { open: boolean; children: ReactNode }) {
  return (
    <div
      className="error-banner__disclosure"
      data-open={open}
      inert={!open}
      aria-hidden={!open || undefined}
    >
      <div className="error-banner__disclosed">{children}</div>
    </div>
  );
}
