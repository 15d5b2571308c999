/*
 * Shows the search dialog and opens the chat or project that the user picks. The typed text goes
 * to the search hook; what it finds is stripped of removed chats and projects, grouped into
 * sections, and drawn as rows that share one running index, projects first. Clicks, arrow keys
 * with Enter, and digit shortcuts all end in the same choosing functions. While a chosen chat is
 * loading, the search field doubles as a prompt field: whatever is typed after the query is
 * collected and handed to the chat when it opens.
 */
import { useQuery } from '@tanstack/react-query';
import { Search, X } from 'lucide-react';
import {
  type ReactNode,
  type Ref,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from 'react';
import { getShortcutKey } from '../../shared/shortcut-key';
import { AppModal, classNames, Icon, IconButton } from '../kit';
import type { TypeAheadText } from '../kit/early-input';
import { preventSecondPressOnOtherElements } from '../kit/ignore-second-press';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { getDistinctProjectName, type Project } from '../services/cloud/projects/project';
import { setSearchTarget } from '../services/navigation/search-target';
import {
  ChatSearchProgress,
  ChatSearchResultRow,
  ProjectSearchResultRow,
} from './search-result-rows';
import {
  type FoundChat,
  getMatchedText,
  groupSearchResults,
  SHORTEST_QUERY,
} from './search-results';
import { useChatSearch, useRemovedChatAndProjectIds } from './use-chat-search';
import { useRunningChats } from './use-running-chats';
import './chat-search-modal.css';

/**
 * The limit applies to the whole field, so prompts typed while a chat is loading count towards it
 * together with the query.
 */
const LONGEST_QUERY = 256;

interface ChatSearchProps {
  onClose(): void;
  /** Called to open a chat. `typed` collects the text that the user types while the chat is opening. */
  onSelectConversation(conversation: Conversation, typed: TypeAheadText): void;
  onSelectProject(project: Project): void;
  onNewConversation(): void;
  /** Opens the settings. Absent if they can't be opened. */
  onOpenSettings?(): void;
}

/** Loads the chosen chat and opens it, unless the user has made another choice in the meantime. */
function useChosenChat(
  { onSelectConversation, onClose }: ChatSearchProps,
  input: RefObject<HTMLInputElement | null>,
) {
  const [error, setError] = useState<string | null>(null);
  // Goes up with each new choice, each cancellation and on unmounting. A loaded chat is opened
  // only if the number is still the one that was current when its loading began.
  const choiceNumber = useRef(0);
  // A ref rather than state, because key and input handlers must see the change at once, before
  // the next render.
  const isReading = useRef(false);
  /** The prompts that the user has entered while the chosen chat is still loading. */
  const prompts = useRef<string[]>([]);
  // The start of the field's text that doesn't belong to the current prompt: the query, followed
  // by the prompts that have been entered. After the query "draft" and the entered prompt "Build
  // it", it is "draftBuild it", so "draftBuild itTest it" gives the prompt "Test it".
  const textBeforePrompt = useRef('');
  // Cuts by length alone. It relies on `isTextForChat` having cancelled the choice if the start of
  // the text was edited.
  const readPrompt = () => input.current?.value.slice(textBeforePrompt.current.length) ?? '';
  const endPrompt = () => {
    const prompt = readPrompt();
    // A blank prompt isn't kept, but the line below still moves the start of the next prompt past
    // it.
    if (prompt.trim()) prompts.current.push(prompt);
    textBeforePrompt.current += prompt;
  };
  // The request isn't aborted. Its answer is ignored because the number has changed.
  const cancelChoice = () => {
    choiceNumber.current++;
    isReading.current = false;
    setError(null);
  };
  // A chat that finishes loading after the dialog has been unmounted must not open.
  useEffect(() => () => void choiceNumber.current++, []);

  const choose = async ({ conversation, hit }: Pick<FoundChat, 'conversation' | 'hit'>) => {
    // A double click or a second shortcut doesn't restart the loading. Editing the query or
    // choosing a project cancels it first, and then another chat can be chosen.
    if (isReading.current) return;
    cancelChoice();
    const choice = choiceNumber.current;
    isReading.current = true;
    prompts.current = [];
    textBeforePrompt.current = input.current?.value ?? '';
    // Moves the focus from the clicked result back to the field, so that the user can type.
    input.current?.focus({ preventScroll: true });
    // A search hit is only a summary, so the full chat must be loaded. A recent chat is complete
    // already and needs no request.
    const read = hit ? cloudApi.getConversation(conversation.id) : Promise.resolve(conversation);
    const chosen = await read.catch(() => null);
    // This must come before the state is changed, since an outdated answer would otherwise end the
    // loading of a newer choice.
    if (choice !== choiceNumber.current) return;
    isReading.current = false;
    if (!chosen) return setError('This conversation is no longer available.');
    // Set before the chat opens, so that the target is in place by then. The message ID is null
    // for a recent chat or a match in the title.
    setSearchTarget(chosen.id, hit?.match.message_id ?? null, hit && getMatchedText(hit));
    onSelectConversation(chosen, {
      submittedPrompts: prompts.current,
      unsubmittedText: readPrompt(),
    });
    // Comes last, because the unfinished prompt is read from the field, which must still exist at
    // that point.
    onClose();
  };
  // Text that merely extends the earlier text is meant for the chat. Any other edit, such as
  // deleting a letter of the query, is a new search.
  const isTextForChat = (text: string) =>
    isReading.current && text.startsWith(textBeforePrompt.current);
  return {
    error,
    choose,
    forget: cancelChoice,
    isTextForChat,
    isReading: () => isReading.current,
    endPrompt,
  };
}

interface HintInputs {
  query: string;
  isEmpty: boolean;
  isLoading: boolean;
  error: string | null;
}

/** Returns the message that is shown if there are no results, or null. */
export function getSearchHint({ query, isEmpty, isLoading, error }: HintInputs): string | null {
  // The order of the checks matters: loading hides every hint, and an error takes precedence over
  // the advice about short queries. Without a query, an error appears only if there are no recent
  // chats to show instead.
  if (isLoading) return null;
  if (!query) {
    if (!isEmpty) return null;
    return error
      ? `Couldn't load recent chats — ${error}`
      : 'No chats yet. Start a new conversation to see it here.';
  }
  if (error) return error;
  if (query.length < SHORTEST_QUERY) return 'Type at least two characters to search.';
  return isEmpty ? 'No results.' : null;
}

function ChatSearch(props: ChatSearchProps) {
  const { onClose, onSelectProject, onNewConversation, onOpenSettings } = props;
  const [typed, setTyped] = useState('');
  const [activeIndex, setActiveIndex] = useState(0);
  const input = useRef<HTMLInputElement>(null);
  const results = useRef<HTMLDivElement>(null);
  const query = typed.trim();
  const search = useChatSearch(typed);
  const projectsQuery = useQuery({ queryKey: ['projects'], queryFn: cloudApi.listProjects });
  const removedIds = useRemovedChatAndProjectIds();
  const allProjects = (projectsQuery.data ?? []).filter(({ id }) => !removedIds.has(id));
  const { projects, recent, titles, messages } = groupSearchResults(
    query,
    search.hits.filter(
      (hit) => !removedIds.has(hit.conversation_id) && !removedIds.has(hit.project_id),
    ),
    search.recents.filter((chat) => !removedIds.has(chat.id) && !removedIds.has(chat.project_id)),
    allProjects,
  );
  // Must have the same order as the sections below, because a row's index is used both here and to
  // find its element.
  const chats = [...recent, ...titles, ...messages];
  const count = projects.length + chats.length;
  // Keeps the selection in range when the list shrinks: index 5 with three rows becomes 2. Without
  // rows it is -1, and Enter then chooses nothing.
  const active = Math.min(activeIndex, count - 1);
  const running = useRunningChats([...new Set(chats.map(({ conversation }) => conversation.id))]);
  const chosen = useChosenChat(props, input);

  const chooseProject = (project: Project) => {
    // Otherwise a chat that is still loading would open on top of the project.
    chosen.forget();
    onSelectProject(project);
    onClose();
  };
  const chooseItem = (index: number) => {
    const project = projects[index];
    // With two projects, index 3 means the second chat, `chats[1]`. For a project's index this is
    // undefined.
    const chat = chats[index - projects.length];
    if (project) chooseProject(project);
    else if (chat) void chosen.choose(chat);
  };

  // Returns whether the key was used, so that the caller suppresses the browser's own shortcut
  // only in that case.
  const followShortcut = (key: string): boolean => {
    const chat = /^[1-9]$/.test(key) && chats.find(({ shortcut }) => shortcut === Number(key));
    if (chat) void chosen.choose(chat);
    else if (key === 'N') {
      onClose();
      onNewConversation();
    } else if (key === ',' && onOpenSettings) {
      onClose();
      onOpenSettings();
    } else return false;
    return true;
  };
  // The listener is attached once, and the effect event lets it see the rows and the selection of
  // the latest render.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { key, target } = event;
    const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0;
    if (step && count > 0) {
      event.preventDefault();
      input.current?.focus({ preventScroll: true });
      // Wraps around at both ends. With four rows, going up from 0 gives (0 - 1 + 4) % 4 = 3, and
      // going down from 3 gives 0.
      setActiveIndex((active + step + count) % count);
    } else if (key === 'Enter' && chosen.isReading()) {
      event.preventDefault();
      // While a chat is loading, Enter finishes a prompt wherever the focus is, and doesn't choose
      // a row.
      chosen.endPrompt();
    } else if (key === 'Enter' && active >= 0) {
      // Enter on another control, such as the close button, keeps its usual effect.
      const isHere = target === input.current || results.current?.contains(target as Node);
      if (!isHere) return;
      event.preventDefault();
      // Ignore a second press of Enter, which would otherwise send the draft in the newly opened chat.
      preventSecondPressOnOtherElements(target as Element, event);
      chooseItem(active);
    } else if ((event.metaKey || event.ctrlKey) && followShortcut(getShortcutKey(event))) {
      event.preventDefault();
    }
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener('keydown', listener);
    return () => document.removeEventListener('keydown', listener);
  }, []);
  useEffect(() => {
    // Rows are counted in document order across all sections, which matches the running index.
    const row = results.current?.querySelectorAll('.chat-search-modal__result')[active];
    row?.scrollIntoView({ block: 'nearest' });
  }, [active]);

  const createRowProps = (index: number) => ({
    isActive: index === active,
    onPointerMove: () => setActiveIndex(index),
    onFocus: () => setActiveIndex(index),
  });
  const projectName = (projectId: string | null) => {
    const project = allProjects.find(({ id }) => id === projectId);
    return project && getDistinctProjectName(project, allProjects);
  };
  // `offset` is the number of rows above the section. With two projects and three titles, the
  // first row under "In chats" has index 5.
  const renderChats = (label: string, foundChats: FoundChat[], offset: number) =>
    foundChats.length > 0 && (
      <Section label={label}>
        {foundChats.map((chat, index) => (
          <ChatSearchResultRow
            key={chat.key}
            chat={chat}
            query={query}
            isRunning={running[chat.conversation.id] ?? false}
            projectName={projectName(chat.conversation.project_id)}
            {...createRowProps(offset + index)}
            onChoose={(passage) => {
              const { conversation, hit } = chat;
              // A clicked passage replaces the row's own hit, so the chat opens at that passage.
              void chosen.choose({ conversation, hit: passage?.hit ?? hit });
            }}
          />
        ))}
      </Section>
    );

  const error = chosen.error ?? search.error;
  // Projects count as loading only once the query is long enough, so they don't delay the list of
  // recent chats.
  const isLoading = search.isLoading || (query.length >= SHORTEST_QUERY && projectsQuery.isLoading);
  const hint = getSearchHint({ query, isEmpty: count === 0, isLoading, error });
  const progress = query ? 'Searching chat content' : 'Loading recent chats';
  return (
    <>
      <SearchField
        ref={input}
        text={typed}
        onType={(text) => {
          // The field is controlled, so its text must be stored even if it is meant for the chat.
          // Only a changed search resets the selection and drops the choice.
          setTyped(text);
          if (chosen.isTextForChat(text)) return;
          setActiveIndex(0);
          chosen.forget();
        }}
        onClose={onClose}
      />
      <div ref={results} className="chat-search-modal__results">
        {projects.length > 0 && (
          <Section label={`Projects (${projects.length})`}>
            {projects.map((project, index) => (
              <ProjectSearchResultRow
                key={project.id}
                project={project}
                name={getDistinctProjectName(project, allProjects)}
                query={query}
                {...createRowProps(index)}
                onClick={() => chooseProject(project)}
              />
            ))}
          </Section>
        )}
        {renderChats('Recent chats', recent, 0)}
        {renderChats(`Titles (${titles.length})`, titles, projects.length)}
        {renderChats(`In chats (${messages.length})`, messages, projects.length + titles.length)}
        {hint && (
          <p
            className={classNames('chat-search-modal__hint', hint === error && 'is-error')}
            role="status"
          >
            {hint}
          </p>
        )}
        {isLoading && recent.length === 0 && <ChatSearchProgress label={progress} />}
      </div>
    </>
  );
}

interface SearchFieldProps {
  ref: Ref<HTMLInputElement>;
  text: string;
  onType(text: string): void;
  onClose(): void;
}

function SearchField({ ref, text, onType, onClose }: SearchFieldProps) {
  return (
    <div className="chat-search-modal__field">
      <Icon icon={Search} size={16} />
      <input
        ref={ref}
        type="text"
        // biome-ignore lint/a11y/noAutofocus: users open the search in order to type
        autoFocus
        maxLength={LONGEST_QUERY}
        placeholder="Search projects and chats"
        aria-label="Search projects and chats"
        autoComplete="off"
        spellCheck={false}
        value={text}
        onChange={(event) => onType(event.target.value)}
      />
      <IconButton icon={X} size={16} title="Close search" onClick={onClose} />
    </div>
  );
}

function Section({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section aria-label={label}>
      <h2>{label}</h2>
      {children}
    </section>
  );
}

export interface ChatSearchModalProps extends ChatSearchProps {
  open: boolean;
}

/** A dialog that finds projects by name, and chats by title and content. */
export function ChatSearchModal({ open, ...search }: ChatSearchModalProps) {
  const headingId = useId();
  return (
    <AppModal
      open={open}
      size="lg"
      className="chat-search-modal"
      labelledBy={headingId}
      onClose={search.onClose}
      closeOnOverlayClick
    >
      {/* A separate heading, because the dialog would otherwise be named after the text in the field. */}
      <h2 id={headingId} className="visually-hidden">
        Search
      </h2>
      <ChatSearch {...search} />
    </AppModal>
  );
}
