/*
 * Offers prompts for an empty chat, from one of two lists chosen by `mode`. Selecting a tile
 * passes its prompt to `onSelect`, except for the website tile, which replaces the list with a
 * form and passes on the prompt built from the answers. The answers are stored per `scopeKey`
 * rather than in component state, so a form that was left halfway opens again at the same
 * question.
 */
import { ArrowRight } from 'lucide-react';
import { useState } from 'react';
import {
  FileTextIcon,
  FolderIcon,
  GitCompareIcon,
  Icon,
  LightbulbIcon,
  SearchIcon,
  SparklesIcon,
  useAnimatedIconHover,
} from '../../kit';
import { useStoredDraft } from '../../services/kept-texts/use-stored-draft';
import { parseAnswers, WebsiteBriefForm } from './website-brief-form';
import './landing.css';

interface SuggestedPrompt {
  id: string;
  icon: typeof FolderIcon;
  label: string;
  prompt: string;
}

/**
 * Shared by the list entry, the click handler and the focus check, which must agree on which tile
 * opens the form.
 */
const BUILD_WEBSITE = 'build-website';

/**
 * The ids serve as React keys, so they must be unique within a list. The website entry belongs
 * only in `new`, because the form isn't shown in the other mode.
 */
const suggestedPrompts: Record<'imported' | 'new', SuggestedPrompt[]> = {
  imported: [
    {
      id: 'tour-codebase',
      icon: FolderIcon,
      label: 'Give me a tour of this codebase',
      prompt:
        'Give me a tour of this codebase: what it does, how it is organized, and where the important pieces live.',
    },
    {
      id: 'track-down-bug',
      icon: SearchIcon,
      label: 'Help me track down a bug',
      prompt:
        "Help me track down a bug. I'll describe the symptoms, and you help me narrow down the cause.",
    },
    {
      id: 'review-changes',
      icon: GitCompareIcon,
      label: 'Review my uncommitted changes',
      prompt:
        'Review my uncommitted changes and point out bugs, risks, or cleanups worth doing before I commit.',
    },
    {
      id: 'explain-architecture',
      icon: FileTextIcon,
      label: 'Explain how this project works',
      prompt:
        'Explain the architecture of this project, including its main entry points, data flow, and how to run it locally.',
    },
  ],
  new: [
    {
      id: 'plan-feature',
      icon: LightbulbIcon,
      label: 'Plan a new feature with me',
      prompt:
        "Help me plan a new feature. I'll describe the idea, and you help me turn it into an implementation plan.",
    },
    {
      id: 'build-crm',
      icon: FolderIcon,
      label: 'Build a CRM to track and score customers',
      prompt:
        'Build a CRM tool where I can store customer details, track interactions, and score leads. Start by outlining the core features and data model, then implement it.',
    },
    {
      id: 'build-dashboard',
      icon: FileTextIcon,
      label: 'Create a dashboard for my project',
      prompt:
        'Create a useful project dashboard with clear metrics, recent activity, and a responsive layout. Ask me what the dashboard should track before building it.',
    },
    {
      id: BUILD_WEBSITE,
      icon: SparklesIcon,
      label: 'Build a website for my idea',
      prompt:
        'Help me build a website for my idea. Ask me about the audience, goals, and content, then create a working first version.',
    },
  ],
};

/**
 * Shows the label and puts the full prompt in the tooltip, so that the user can read it before
 * selecting the tile.
 */
function SuggestedPromptTile({
  suggestion: { icon: TileIcon, label, prompt },
  disabled,
  autoFocus,
  onSelect,
}: {
  suggestion: SuggestedPrompt;
  disabled: boolean;
  autoFocus: boolean;
  onSelect(): void;
}) {
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <li>
      <button
        type="button"
        title={prompt}
        disabled={disabled}
        // biome-ignore lint/a11y/noAutofocus: returns the focus after the user has left the form that this button opens
        autoFocus={autoFocus}
        onClick={onSelect}
        {...hoverProps}
      >
        <TileIcon ref={ref} size={16} />
        <span>{label}</span>
        <Icon icon={ArrowRight} size={14} />
      </button>
    </li>
  );
}

interface SuggestedPromptsProps {
  /** Puts the prompt into the composer without sending it. */
  onSelect(prompt: string): void;
  disabled?: boolean;
  mode?: 'imported' | 'new';
  scopeKey: string;
}

export function SuggestedPrompts({
  onSelect,
  disabled = false,
  mode = 'imported',
  scopeKey,
}: SuggestedPromptsProps) {
  // An empty string means that there is nothing to restore. Otherwise this is a JSON array with
  // one string per question reached, such as ["coaches",""] for a user who is at the second
  // question.
  const [answers, keepAnswers] = useStoredDraft('brief', scopeKey);
  // Stored answers open the form right away when the component mounts. "left" means that the user
  // cancelled the form, and null that it hasn't been opened or was completed. It is separate from
  // the answers, so the form stays open when the user empties the first field, which clears the
  // stored text.
  const [brief, setBrief] = useState<'open' | 'left' | null>(answers ? 'open' : null);
  // Checks the mode as well, so that stored answers don't bring up the form for an imported
  // project.
  if (brief === 'open' && mode === 'new') {
    return (
      <WebsiteBriefForm
        answers={parseAnswers(answers)}
        onChange={(next) => keepAnswers(next.join('') ? JSON.stringify(next) : '')}
        disabled={disabled}
        onCancel={() => {
          // Discards the answers, or the form would open again the next time this component
          // mounts.
          keepAnswers('');
          // Makes the website tile take the focus when the list returns, since the focused element
          // disappears with the form.
          setBrief('left');
        }}
        onComplete={(prompt) => {
          keepAnswers('');
          // Uses null instead of "left", so that the website tile doesn't claim the focus after
          // the prompt was handed over.
          setBrief(null);
          onSelect(prompt);
        }}
      />
    );
  }
  return (
    <ul className="chat-suggested-prompts" aria-label="Suggested prompts">
      {suggestedPrompts[mode].map((suggestion) => (
        <SuggestedPromptTile
          key={suggestion.id}
          suggestion={suggestion}
          disabled={disabled}
          autoFocus={brief === 'left' && suggestion.id === BUILD_WEBSITE}
          onSelect={() => {
            // The website entry's own prompt is never passed on from here. It only serves as the
            // tile's tooltip.
            if (suggestion.id === BUILD_WEBSITE) setBrief('open');
            else onSelect(suggestion.prompt);
          }}
        />
      ))}
    </ul>
  );
}
