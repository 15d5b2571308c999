/*
 * Offers a button whose popover lists the quotes of a queued message. A single useHoverPopover
 * call supplies the props of the root, the hover area, the button and the content, so these parts
 * work as one popover.
 */
import { TextQuote } from 'lucide-react';
import type { SelectedTextPill } from '../../conversation/pills/context-pill';
import { pillQuoteText } from '../../conversation/pills/selected-text-pill';
import { Icon, Popover, PopoverAnchor, PopoverContent, PopoverTrigger } from '../../kit';
import { useHoverPopover } from '../../quotes/use-hover-popover';
import '../../quotes/annotations.css';

/** A button that shows the passages quoted in a queued message. */
export function QueuedQuoteButton({ quotes }: { quotes: readonly SelectedTextPill[] }) {
  // Must stay above the early return: React needs the same hooks in each render, and the number of
  // quotes may drop to zero.
  const popover = useHoverPopover(false, { openDelayMs: 250, closeDelayMs: 150 });
  if (quotes.length === 0) return null;
  // The count and the headings appear from two quotes on: the label is then "View 2 quoted
  // excerpts", and the passages are headed "Quote 1" and "Quote 2".
  const isOne = quotes.length === 1;
  return (
    <Popover {...popover.root}>
      <PopoverAnchor asChild>
        <span className="u-queued-message__quote" {...popover.hover}>
          <PopoverTrigger asChild>
            <button
              type="button"
              aria-label={isOne ? 'View quoted text' : `View ${quotes.length} quoted excerpts`}
              {...popover.focusTrigger}
            >
              <Icon icon={TextQuote} size={16} />
            </button>
          </PopoverTrigger>
        </span>
      </PopoverAnchor>
      <PopoverContent
        {...popover.content}
        side="top"
        align="start"
        aria-label="Quoted text"
        className="text-annotations"
      >
        {quotes.map((quote, index) => (
          <section key={quote.id} className="text-annotation">
            {!isOne && <h3 className="text-annotation__header">Quote {index + 1}</h3>}
            <blockquote className="text-annotation__text">{pillQuoteText(quote)}</blockquote>
          </section>
        ))}
      </PopoverContent>
    </Popover>
  );
}
