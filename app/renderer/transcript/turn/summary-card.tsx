/*
 * Renders a summary as a card that shows either the full markdown or a plain preview. The expanded
 * state follows isActive whenever that changes, and the button at the bottom changes it in
 * between. Copying and counting use the original markdown in both states.
 */
import { ChevronDown, ChevronUp, FileText } from 'lucide-react';
import { useState } from 'react';
import { Icon } from '../../kit';
import { CopyButton } from '../copy-button';
import { MarkdownContent } from '../markdown/markdown-content';
import { countWords, createPlainTextPreview } from './plain-text-preview';
import './summary-card.css';

const COPIED_MS = 2000;
const CHEVRON_SIZE = 14;

interface SummaryCardProps {
  content: string;
  label?: string;
  /** Whether the document is still being written. The card is expanded until the document is complete. */
  isActive?: boolean;
}

/** Shows a document in which the agent summarizes its work. */
export function SummaryCard({ content, label = 'Summary', isActive = false }: SummaryCardProps) {
  const [isExpanded, setIsExpanded] = useState(isActive);
  const [wasActive, setWasActive] = useState(isActive);
  // Adjusting state during rendering makes React render again at once, before the outdated state
  // reaches the screen. Storing the new value in wasActive ends the repetition. A user's choice
  // lasts until isActive changes: a card expanded by hand still collapses when writing ends.
  if (isActive !== wasActive) {
    setWasActive(isActive);
    setIsExpanded(isActive);
  }
  // Has to stay below the hooks, which React requires to run in the same order on each render.
  if (!content) return null;
  const words = countWords(content);
  return (
    <section className="summary-card">
      <header>
        <Icon icon={FileText} />
        <span className="summary-card__title">
          {label} · {words.toLocaleString()} {words === 1 ? 'word' : 'words'}
        </span>
        <CopyButton
          text={content}
          label="Copy markdown"
          copiedLabel="Copied"
          resetDelayMs={COPIED_MS}
        />
      </header>
      <div className="summary-card__body" data-expanded={isExpanded}>
        {isExpanded || isActive ? (
          <MarkdownContent content={content} size="xs" isGrowing={isActive} />
        ) : (
          <p>{createPlainTextPreview(content)}</p>
        )}
      </div>
      <footer>
        <button
          type="button"
          className="summary-card__toggle"
          aria-expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {isExpanded ? 'Collapse' : 'Expand to view full'}
          <Icon icon={isExpanded ? ChevronUp : ChevronDown} size={CHEVRON_SIZE} />
        </button>
        markdown
      </footer>
    </section>
  );
}
