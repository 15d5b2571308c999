/*
 * Draws the rows of the search dialog and the placeholder shown while it loads. Project and chat
 * rows both build on one button, which adds the icon, the shortcut and the active state, and
 * passes on the other attributes, such as the pointer and focus handlers. A chat row has a single
 * click handler, which works out from the clicked element whether a passage was meant.
 */
import { Folder, LoaderCircle } from 'lucide-react';
import type { HTMLAttributes, MouseEvent, ReactNode } from 'react';
import { BusyRing } from '../identity/busy-ring';
import { chatStatusIcon } from '../identity/chat-status-icon';
import { parseServiceTimestamp } from '../identity/format-age';
import { getRelativeDayName } from '../identity/relative-day-name';
import { Icon, Skeleton } from '../kit';
import { TextWithHighlightedMatches, TextWithHighlightedRanges } from '../kit/text-with-matches';
import type { Project } from '../services/cloud/projects/project';
import { getLabelsForOperatingSystem } from '../services/platform/system-terms';
import type { FoundChat, FoundPassage } from './search-results';

/**
 * The formatters are created once, because constructing them is much slower than using them. The
 * undefined locale selects the user's default.
 */
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const wholeTime = new Intl.DateTimeFormat(undefined, {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

/**
 * Times on a day that has a relative name show that name and the clock time; all others show the
 * full date. `now` can be passed to get a fixed result.
 */
export function formatSearchResultTime(time: number, now = Date.now()): string {
  const day = getRelativeDayName(time, now);
  return day ? `${day}, ${clock.format(time)}` : wholeTime.format(time);
}

interface ResultProps extends HTMLAttributes<HTMLButtonElement> {
  isActive: boolean;
  icon: ReactNode;
  shortcut?: number | null;
}

/**
 * The attributes are spread last, so a caller can override those set here. The `kbd` element is
 * present even without a shortcut, and is then empty.
 */
function Result({ isActive, icon, shortcut, children, ...attributes }: ResultProps) {
  return (
    <button
      type="button"
      className="chat-search-modal__result"
      data-active={isActive}
      {...attributes}
    >
      {icon}
      {children}
      <kbd>{shortcut && getLabelsForOperatingSystem().shortcut(String(shortcut))}</kbd>
    </button>
  );
}

type RowAttributes = Omit<ResultProps, 'icon' | 'shortcut'>;

/**
 * The name is passed separately from the project, because the caller may have extended it to tell
 * projects with equal names apart.
 */
export function ProjectSearchResultRow({
  project: { conversation_count: count },
  name,
  query,
  ...row
}: RowAttributes & { project: Project; name: string; query: string }) {
  return (
    <Result aria-label={`Open project ${name}`} icon={<Icon icon={Folder} size={16} />} {...row}>
      <span className="chat-search-modal__text">
        <b>
          <TextWithHighlightedMatches text={name} searchQuery={query} />
        </b>
        {typeof count === 'number' && (
          <span>
            {count} {count === 1 ? 'chat' : 'chats'}
          </span>
        )}
      </span>
    </Result>
  );
}

/**
 * Shows at most one symbol: the ring while the chat is running, otherwise the spinner while it has
 * no title, otherwise the icon of its status. The label is on the wrapper, so it applies in all of
 * these cases.
 */
function StatusIcon({ chat, isRunning }: { chat: FoundChat; isRunning: boolean }) {
  const { icon, label, tone } = chatStatusIcon(chat.conversation, isRunning);
  return (
    <span className="chat-search-modal__status" data-tone={tone} role="img" aria-label={label}>
      {isRunning && <BusyRing size={16} />}
      {/* The title is still being generated. */}
      {!isRunning && !chat.conversation.title && (
        <Icon icon={LoaderCircle} size={16} className="is-spinning" />
      )}
      {!isRunning && chat.conversation.title && icon && <Icon icon={icon} size={16} />}
    </span>
  );
}

/**
 * `onClick` is left out of the attributes because the row sets its own and reports clicks through
 * `onChoose`.
 */
export function ChatSearchResultRow({
  chat,
  query,
  isRunning,
  projectName,
  onChoose,
  ...row
}: Omit<RowAttributes, 'onClick'> & {
  chat: FoundChat;
  query: string;
  isRunning: boolean;
  projectName: string | undefined;
  /** Called with the passage if the user has clicked one, and without it after a click elsewhere in the row. */
  onChoose(passage?: FoundPassage): void;
}) {
  const { conversation, passages } = chat;
  const title = conversation.title || 'Generating title';
  const { last_message_at, updated_at } = conversation;
  // Uses the time of the last message, or that of the last update if there is none. If the result
  // is null, the row shows no time.
  const time = parseServiceTimestamp((last_message_at as string | undefined) ?? updated_at);
  return (
    <Result
      icon={<StatusIcon chat={chat} isRunning={isRunning} />}
      shortcut={chat.shortcut}
      {...row}
      onClick={({ target }: MouseEvent) => {
        // The click may land on a highlighted word inside the passage, so the search goes upwards
        // from there. The attribute holds the index as text: "1" leads to `passages[1]`.
        const clickedPassage = (target as Element).closest<HTMLElement>('[data-passage]');
        onChoose(clickedPassage ? passages[Number(clickedPassage.dataset.passage)] : undefined);
      }}
    >
      <span className="chat-search-modal__text">
        <b dir="auto">
          <TextWithHighlightedMatches text={title} searchQuery={query} />
        </b>
        {passages.map(({ text, matches }, index) => (
          <span key={text} dir="auto" data-passage={index}>
            <TextWithHighlightedRanges text={text} matches={matches} />
          </span>
        ))}
        {time !== null && (
          <time dateTime={new Date(time).toISOString()}>
            {conversation.status === 'archived' && 'Archived · '}
            Updated {formatSearchResultTime(time)}
          </time>
        )}
      </span>
      {projectName && (
        <span className="chat-search-modal__project" title={projectName}>
          <Icon icon={Folder} size={14} />
          <span>{projectName}</span>
        </span>
      )}
    </Result>
  );
}

/**
 * The placeholder bars say nothing to a screen reader, so the label is also given as hidden text.
 */
export function ChatSearchProgress({ label }: { label: string }) {
  return (
    <div role="status" aria-label={label} className="chat-search-modal__progress">
      <span className="visually-hidden">{label}…</span>
      {[0, 1, 2].map((row) => (
        <Skeleton key={row} />
      ))}
    </div>
  );
}
