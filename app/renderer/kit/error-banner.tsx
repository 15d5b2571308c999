import { Check, CircleAlert, LoaderCircle, X } from 'lucide-react';
import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { type BannerAction, BannerActionControl, orderBannerActions } from './banner-action';
import { exceedsOneLine, nextTitleWrap, unmeasuredTitle } from './banner-title-wrap';
import { Button } from './button';
import { classNames } from './class-names';
import { Icon, iconSizes } from './icon';
import { observeSize } from './observe-size';

export type BannerTone = 'error' | 'warning' | 'info' | 'success';

export type ErrorBannerProps = {
  title: ReactNode;
  description?: ReactNode;
  /** Replaces the tone's glyph. */
  icon?: ReactNode;
  action?: BannerAction;
  secondaryAction?: BannerAction;
  /** Opens and closes the children; the caller flips its `expanded`. */
  disclosureAction?: BannerAction;
  onDismiss?: () => void;
  tone?: BannerTone;
  loading?: boolean;
  /** `error-banner--soft` gives the quiet look without a border. */
  className?: string;
  alertId?: string;
  children?: ReactNode;
};

/** Whether the title needs more than one line beside the banner's other parts. */
function useTitleWraps(
  banner: RefObject<HTMLElement | null>,
  title: RefObject<HTMLElement | null>,
  described: boolean,
  layoutKey: string,
): boolean {
  const [multiline, setMultiline] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other actions leave the title other room
  useLayoutEffect(() => {
    const root = banner.current;
    const text = title.current;
    if (described || !root || !text) return;
    let known = unmeasuredTitle;

    const titleWraps = () => {
      // Measured as it stands on a single line, whatever the layout is now.
      const shown = root.dataset.multiline;
      root.dataset.multiline = 'false';
      const wraps = exceedsOneLine(text.getBoundingClientRect().height, getComputedStyle(text));
      root.dataset.multiline = shown;
      return wraps;
    };
    const measure = () => {
      const { width } = root.getBoundingClientRect();
      known = nextTitleWrap(known, { width, title: text.textContent ?? '', titleWraps });
      setMultiline(known.multiline);
    };
    measure();
    if (typeof ResizeObserver === 'undefined') return;
    return observeSize([root, text], measure);
  }, [described, layoutKey]);

  return described || multiline;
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
  const layoutKey = [disclosureAction, action, secondaryAction]
    .map((present) => (typeof present?.label === 'string' ? present.label : ''))
    .concat(onDismiss ? 'dismissible' : '')
    .join('|');
  const multiline = useTitleWraps(banner, titleText, described, layoutKey);
  const actions = orderBannerActions(
    { disclosure: disclosureAction, primary: action, secondary: secondaryAction },
    multiline,
  );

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
        // A new glyph enters as the banner did.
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
          {actions.map((present) => (
            <BannerActionControl
              key={
                present === disclosureAction
                  ? 'disclosure'
                  : present === action
                    ? 'primary'
                    : 'secondary'
              }
              action={present}
            />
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
  if (icon !== undefined) return icon;
  return <Icon icon={tone === 'success' ? Check : CircleAlert} size={18} />;
}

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
