/*
 * Renders a card whose header button shows or hides its content. The card keeps the open state
 * itself, and the parent only chooses how it starts. Closed content is hidden but stays mounted,
 * so its rows keep their state.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import {
  Badge,
  classNames,
  Icon,
  type IconGlyph,
  OverflowTooltip,
  ShortcutTooltip,
} from '../../kit';

interface ComposerTrayCardProps {
  icon: IconGlyph;
  title: string;
  summary?: string;
  badge?: string;
  /**
   * Only has an effect together with `badge`.
   */
  badgeTooltip?: string;
  isInactive?: boolean;
  /**
   * Read only at the first render. Changing it later neither opens nor closes the card, unless the
   * card is mounted again.
   */
  opensAtFirst: boolean;
  children: ReactNode;
}

/** A collapsible list attached to the composer. */
export function ComposerTrayCard({
  icon,
  title,
  summary,
  badge,
  badgeTooltip,
  isInactive = false,
  opensAtFirst,
  children,
}: ComposerTrayCardProps) {
  const [isOpen, setIsOpen] = useState(opensAtFirst);
  // Links the button to the content for screen readers. The ID differs for each card on the page.
  const bodyId = useId();
  // Without a badge this is undefined or an empty string, which renders nothing and also skips the
  // tooltip.
  const badgeLabel = badge && (
    <span>
      <Badge variant="outline">{badge}</Badge>
    </span>
  );
  return (
    <section className={classNames('u-chat-tray__card', isInactive && 'is-inactive')}>
      <button
        type="button"
        className="u-chat-tray__header"
        aria-expanded={isOpen}
        aria-controls={bodyId}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon icon={icon} size={16} />
        {badgeLabel && badgeTooltip ? (
          <ShortcutTooltip side="top" label={badgeTooltip}>
            {badgeLabel}
          </ShortcutTooltip>
        ) : (
          badgeLabel
        )}
        <OverflowTooltip className="u-chat-tray__title" label={title} side="top">
          {title}
        </OverflowTooltip>
        {summary && <span className="u-chat-tray__summary">{summary}</span>}
        <Icon icon={isOpen ? ChevronDown : ChevronRight} size={14} />
      </button>
      {/* The attribute tells the page to keep the transcript clear of this element, which lies over it. */}
      <div id={bodyId} data-open={isOpen} data-overlay-extent="" hidden={!isOpen}>
        {children}
      </div>
    </section>
  );
}
