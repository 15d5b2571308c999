import { replaceEqualDeep } from '@tanstack/react-query';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SidebarSection } from '../../services/cloud/conversations/conversation-requests';
import type { Project } from '../../services/cloud/projects/project';
import type { SidebarSectionState } from '../sidebar-state';

/** By project id; two keys have a meaning of their own. */
export type Sections = Readonly<Record<string, SidebarSectionState>>;

export const PINNED = 'pinned';
export const NO_PROJECT = 'none';

export const PAGE_SIZE = 20;
/** The service would take 100, but the page would stand still while it takes in that answer. */
const BATCH_SIZE = 25;

export const emptySectionState = (visibleCount = 0): SidebarSectionState => ({
  conversations: [],
  visibleCount,
  total: 0,
  nextCursor: null,
  hasLoadedConversations: false,
  isLoading: false,
  isLoadingMore: false,
  error: null,
});

export const sectionKey = ({ kind, project_id }: SidebarSection): string =>
  kind === PINNED ? PINNED : (project_id ?? NO_PROJECT);

/** The groups whose chats are read; a folded one only while its project is open. */
export function expandedGroups(
  projects: readonly Project[],
  collapsed: Readonly<Record<string, boolean>>,
  activeProjectId: string | null,
): string[] {
  const open = [...projects.map(({ id }) => id), NO_PROJECT].filter((key) => !collapsed[key]);
  return [...new Set(activeProjectId ? [...open, activeProjectId] : open)];
}

/** At least one batch, since the pinned chats come with the first. */
export function batchExpandedProjectIds(
  keys: readonly string[],
  activeProjectId: string | null,
): string[][] {
  const isActive = (key: string) => key === activeProjectId;
  const ordered = [...keys.filter(isActive), ...keys.filter((key) => !isActive(key))];
  const count = Math.max(1, Math.ceil(ordered.length / BATCH_SIZE));
  return Array.from({ length: count }, (_, place) =>
    ordered.slice(place * BATCH_SIZE, (place + 1) * BATCH_SIZE),
  );
}

/** Chats that the page has not changed keep their identity, so that their rows are not drawn. */
function adoptPage(held: Conversation[], page: readonly Conversation[]): Conversation[] {
  const known = new Map(held.map((conversation) => [conversation.id, conversation]));
  const adopted = page.map((item) => replaceEqualDeep(known.get(item.id), item) as Conversation);
  const isSame =
    adopted.length === held.length && adopted.every((item, place) => item === held[place]);
  return isSame ? held : adopted;
}

export function mergeSectionPage(
  state: SidebarSectionState = emptySectionState(),
  { items, total, next_cursor }: SidebarSection,
  { append = false } = {},
): SidebarSectionState {
  const held = state.conversations;
  const known = new Set(append ? held.map(({ id }) => id) : []);
  return {
    ...state,
    conversations: append
      ? [...held, ...items.filter(({ id }) => !known.has(id))]
      : adoptPage(held, items),
    total,
    nextCursor: next_cursor,
    hasLoadedConversations: true,
    isLoading: false,
    isLoadingMore: false,
    error: null,
  };
}

/** A change that says nothing new keeps the record's identity, and that of all groups together. */
export function changeSections(
  sections: Sections,
  keys: readonly string[],
  changeOf: (state: SidebarSectionState, key: string) => Partial<SidebarSectionState>,
): Sections {
  const changed: [string, SidebarSectionState][] = [];
  for (const key of keys) {
    const state = sections[key] ?? emptySectionState();
    const change = changeOf(state, key);
    const isNew = Object.entries(change).some(
      ([field, value]) => state[field as keyof SidebarSectionState] !== value,
    );
    if (isNew || !sections[key]) changed.push([key, { ...state, ...change }]);
  }
  return changed.length > 0 ? { ...sections, ...Object.fromEntries(changed) } : sections;
}

export const withVisibleCounts = (
  sections: Sections,
  counts: Readonly<Record<string, number>>,
): Sections =>
  changeSections(sections, Object.keys(counts), (_state, key) => ({ visibleCount: counts[key] }));

/** No read is under way any more. */
export const withoutLoading = (sections: Sections): Sections =>
  changeSections(sections, Object.keys(sections), () => ({
    isLoading: false,
    isLoadingMore: false,
  }));

export const withoutConversation = (
  sections: Sections,
  id: string,
  keys = Object.keys(sections),
): Sections =>
  changeSections(sections, keys, ({ conversations }) => {
    const left = conversations.filter((conversation) => conversation.id !== id);
    return left.length < conversations.length ? { conversations: left } : {};
  });

/** Each chat once, in the order in which the groups first name it. */
export function loadedConversationsOf(sections: Sections): Conversation[] {
  const { [PINNED]: pinned, ...groups } = sections;
  const found = new Map<string, Conversation>();
  for (const state of [pinned, ...Object.values(groups)]) {
    for (const conversation of state?.conversations ?? []) found.set(conversation.id, conversation);
  }
  return [...found.values()];
}
