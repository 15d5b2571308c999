/*
 * Checks the pure functions that split, merge and update the sidebar's lists of chats, with small
 * hand-made chats and no service. Several assertions use `toBe`, because these functions must hand
 * back the same object when nothing has changed, and an equal copy would fail. Some tests feed the
 * result of one merge into the next, so later expectations depend on the earlier steps.
 */
import { expect, it } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SidebarSection } from '../../services/cloud/conversations/conversation-requests';
import type { Project } from '../../services/cloud/projects/project';
import {
  batchExpandedProjectIds,
  clearLoadingFlags,
  emptySectionState,
  expandedGroups,
  listLoadedConversations,
  mergeSectionPage,
  setVisibleChatCounts,
} from './section-pages';

const chat = (id: string, title = id): Conversation => ({
  id,
  title,
  project_id: 'p',
  status: 'active',
});
const page = (...items: Conversation[]): SidebarSection => ({
  kind: 'project',
  project_id: 'p',
  items,
  total: 9,
  next_cursor: 'next',
});
const ids = (count: number) => Array.from({ length: count }, (_, index) => `p${index}`);

// With batches of 25, 60 keys give 25 + 25 + 10, and `p59` moves from the last place to the first.
// No keys still give one empty batch, and an open project that isn't among the keys isn't added.
it.each<[keys: string[], activeProjectId: string | null, sizes: number[], first?: string]>([
  [[], null, [0]],
  [ids(60), 'p59', [25, 25, 10], 'p59'],
  [ids(25), null, [25], 'p0'],
  [ids(3), 'elsewhere', [3], 'p0'],
])(
  'batchExpandedProjectIds splits the groups into batches, with the open project first',
  (keys, active, sizes, first) => {
    const batches = batchExpandedProjectIds(keys, active);
    expect(batches.map(({ length }) => length)).toEqual(sizes);
    expect(batches[0]?.[0]).toBe(first);
    expect(batches.flat().sort()).toEqual([...keys].sort());
  },
);

// An open project that is collapsed comes after the other groups. One that is expanded anyway
// keeps its place and isn't repeated.
it.each<[collapsed: string[], activeProjectId: string | null, expected: string[]]>([
  [[], null, ['a', 'b', 'none']],
  [['a', 'none'], null, ['b']],
  [['a'], 'a', ['b', 'none', 'a']],
  [[], 'a', ['a', 'b', 'none']],
])(
  'expandedGroups, with %j collapsed and project %s open, returns %j',
  (collapsed, active, expected) => {
    const projects = [{ id: 'a' }, { id: 'b' }] as Project[];
    const folded = Object.fromEntries(collapsed.map((id) => [id, true]));
    expect(expandedGroups(projects, folded, active)).toEqual(expected);
  },
);

it('loading more chats into the sidebar adds no duplicates', () => {
  const first = mergeSectionPage(emptySectionState(7), page(chat('a'), chat('b')));
  expect(first).toMatchObject({ visibleCount: 7, total: 9, hasLoadedConversations: true });
  const both = mergeSectionPage(first, page(chat('b'), chat('c')), { append: true });
  expect(both.conversations.map(({ id }) => id)).toEqual(['a', 'b', 'c']);

  const again = mergeSectionPage(both, page(chat('a'), chat('b'), chat('c')));
  expect(again.conversations).toBe(both.conversations);
  // Without `append`, the page replaces the list, so `c` disappears. The renamed chat gets a new
  // object, while `a` keeps its old one although it moves from index 0 to 1.
  const renamed = mergeSectionPage(both, page(chat('b', 'New'), chat('a')));
  expect(renamed.conversations.map(({ title }) => title)).toEqual(['New', 'a']);
  expect(renamed.conversations[1]).toBe(both.conversations[0]);
});

it('a chat that is both pinned and in a project counts once in the list of loaded chats', () => {
  const sections = {
    p: mergeSectionPage(undefined, page(chat('a', 'Of its project'), chat('b'))),
    pinned: mergeSectionPage(undefined, page(chat('a'))),
  };
  // The pinned list is read first, which fixes the place of `a`. The project's entry then
  // overwrites the value but not the place.
  const titles = listLoadedConversations(sections).map(({ title }) => title);
  expect(titles).toEqual(['Of its project', 'b']);
  expect(clearLoadingFlags(sections)).toBe(sections);
  expect(setVisibleChatCounts(sections, { p: 0 })).toBe(sections);
  // `q` has no state yet, so it starts from the empty one.
  expect(setVisibleChatCounts(sections, { p: 3, q: 1 })).toMatchObject({
    p: { visibleCount: 3, conversations: [{ id: 'a' }, { id: 'b' }] },
    q: { visibleCount: 1, hasLoadedConversations: false },
  });
});
