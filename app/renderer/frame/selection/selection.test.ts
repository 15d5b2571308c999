/*
 * Checks the pure functions that compute the next page, chat, project and session key, with one
 * table per kind of trigger: a user's step, a new address and a changed project list. Rows start
 * from shared fixtures, and format turns a result into one line of text that is compared with the
 * expected one. The functions return new objects instead of changing their input, so rows can
 * share fixtures without affecting each other.
 */
import { describe, expect, it } from 'vitest';
import type { Project } from '../../services/cloud/projects/project';
import { parseAppRoute } from '../../services/navigation/app-route';
import {
  getSelectionAfterConversationCreation,
  getSelectionAfterProjectListChange,
  getSelectionAfterReturnToChat,
  getSelectionForConversation,
  getSelectionForPage,
  getSelectionForProject,
  getSelectionForProjectConversation,
  getSelectionForRoute,
  getSelectionWithoutConversation,
  getSelectionWithoutProject,
  type SelectedChatAndProject,
  type SelectionWithRoute,
  selectProjectIfNothingIsOpen,
} from './selection';

/**
 * The functions tested here tell projects apart by id alone, so the other fields only satisfy the
 * type.
 */
const project = (id: string): Project => ({
  id,
  name: id,
  shareable: true,
  project_origin: 'new',
  foundation_exception: null,
});
const [a, b] = [project('a'), project('b')];

const inChat: SelectedChatAndProject = {
  page: 'home',
  inviteToken: null,
  conversationId: 'c1',
  sessionKey: 'conversation:c1',
  project: a,
};
/**
 * The key has no hyphen after its second colon, so format prints it unchanged. A row that expects
 * draft:a:1 therefore proves that the draft was kept and not replaced by a fresh one.
 */
const inDraft: SelectedChatAndProject = {
  ...inChat,
  conversationId: null,
  sessionKey: 'draft:a:1',
};
/**
 * The chat and its key stay set under the settings page, which is what lets a return to the chat
 * find c1 again.
 */
const inSettings: SelectedChatAndProject = { ...inChat, page: 'settings' };

/**
 * Prints page, project id, conversation id, session key and route in this order, with a dash for
 * null or undefined. A dash at the end means that the step leaves the address alone. The
 * inviteToken and isPlaceGone values aren't printed, so comparing these strings doesn't check
 * them.
 */
function format({ selection, route }: SelectionWithRoute): string {
  const { page, project: selected, conversationId, sessionKey } = selection;
  // Generated draft keys differ on each run, so their last part is replaced by a fixed word. The
  // hyphen after the second colon marks them: draft:b:1f-2e becomes draft:b:new, while draft:a:1
  // stays. The hyphen in no-project doesn't count, because it comes before that colon.
  const key = sessionKey.replace(/^(draft:[^:]*):.*-.*/, '$1:new');
  return [page, selected?.id, conversationId, key, route].map((part) => part ?? '–').join(' ');
}

describe('a selection step', () => {
  // The steps run while the table is built, before the tests start, so a function that throws here
  // stops the whole file from loading instead of failing one row.
  it.each<[string, SelectionWithRoute, string]>([
    [
      'opens another chat',
      getSelectionForConversation(inSettings, 'c2'),
      'home a c2 conversation:c2 /chat/c2',
    ],
    [
      'opens a project with a new chat',
      getSelectionForProject(inChat, b),
      'home b – draft:b:new /',
    ],
    [
      'opens a new chat without a project',
      getSelectionForProject(inChat, null),
      'home – – draft:no-project:new /',
    ],
    [
      'opens the last chat of a project',
      getSelectionForProjectConversation(inChat, b, 'c3'),
      'home b c3 conversation:c3 /chat/c3',
    ],
    [
      'opens a page and keeps the chat',
      getSelectionForPage(inChat, 'agents'),
      'agents a c1 conversation:c1 /agents',
    ],
    [
      'returns from the settings to the chat',
      getSelectionAfterReturnToChat(inSettings),
      'home a c1 conversation:c1 /chat/c1',
    ],
    [
      'keeps the page of a draft that becomes a chat',
      getSelectionAfterConversationCreation(inDraft, 'c2', 'draft:a:1'),
      'home a c2 draft:a:1 /chat/c2',
    ],
    [
      'updates a draft under the settings without changing the address',
      getSelectionAfterConversationCreation({ ...inDraft, page: 'settings' }, 'c2', 'draft:a:1'),
      'settings a c2 draft:a:1 –',
    ],
    [
      'ignores a created chat if its draft is no longer open',
      getSelectionAfterConversationCreation(inChat, 'c2', 'draft:a:1'),
      'home a c1 conversation:c1 –',
    ],
    [
      'leaves a chat for a new one',
      getSelectionWithoutConversation(inChat, 'c1'),
      'home a – draft:a:new /',
    ],
    [
      'leaves a chat under the settings without changing the address',
      getSelectionWithoutConversation(inSettings, 'c1'),
      'settings a – draft:a:new –',
    ],
    [
      'ignores leaving a chat that is not open',
      getSelectionWithoutConversation(inChat, 'c2'),
      'home a c1 conversation:c1 –',
    ],
    [
      'clears the selected project if it is lost',
      getSelectionWithoutProject(inChat, 'a'),
      'home – c1 conversation:c1 –',
    ],
    [
      'keeps the selected project if another one is lost',
      getSelectionWithoutProject(inChat, 'b'),
      'home a c1 conversation:c1 –',
    ],
    [
      'returns to a project that could not be removed',
      selectProjectIfNothingIsOpen({ ...inDraft, project: null }, a),
      'home a – draft:a:new –',
    ],
    [
      'stays in a project that was opened in the meantime',
      selectProjectIfNothingIsOpen(inChat, b),
      'home a c1 conversation:c1 –',
    ],
  ])('%s', (_, step, expected) => expect(format(step)).toBe(expected));
});

describe('the selection', () => {
  // The two rows for /chat/c2 differ only in the conversation of the starting draft. If it is
  // already c2, the key draft:a:1 stays and so does the chat page; if it is null, the key becomes
  // conversation:c2.
  it.each([
    ['to the settings (keeps the chat)', inChat, '/settings', 'settings a c1 conversation:c1'],
    ['to the agents (closes the chat)', inChat, '/agents', 'agents a – draft:a:new'],
    ['to the home page (opens a new chat)', inChat, '/', 'home a – draft:a:new'],
    ['to the home page (keeps a draft)', inDraft, '/', 'home a – draft:a:1'],
    [
      'to the chat that a draft has become (keeps the page)',
      { ...inDraft, conversationId: 'c2' },
      '/chat/c2',
      'home a c2 draft:a:1',
    ],
    ['to another chat (opens it)', inDraft, '/chat/c2', 'home a c2 conversation:c2'],
    ['to an invitation (closes the chat)', inChat, '/invite/t', 'invite a – draft:a:new'],
  ])('changes correctly when the address changes %s', (_, selection, path, expected) => {
    const followed = getSelectionForRoute(selection, parseAppRoute(path));
    // Following an address yields a selection without a route, hence the dash added to each
    // expectation.
    expect(format({ selection: followed })).toBe(`${expected} –`);
    // Following the same address twice must change nothing. The raw keys are compared here, so a
    // second fresh draft key, which would create the chat page anew, fails the test even though
    // format would print both alike.
    expect(getSelectionForRoute(followed, parseAppRoute(path))).toEqual(followed);
  });
});

describe('when the list of projects changes', () => {
  // The open chat's own project is the selected one and the user isn't a collaborator. With an
  // empty list, this is the combination that closes the chat; changing either value keeps it open.
  const own = { id: 'a', isCollaborator: false };
  it.each([
    [
      'keeps the selected project if the new list contains the project',
      inChat,
      [b, a],
      own,
      'home a c1 conversation:c1 –',
    ],
    [
      'selects another project if the selected project is missing',
      inChat,
      [b],
      own,
      'home b c1 conversation:c1 –',
    ],
    [
      'opens a draft in another project if the project of the open draft is missing',
      inDraft,
      [b],
      null,
      'home b – draft:b:new –',
    ],
    ['closes the chat if no project is left', inChat, [], own, 'home – – draft:no-project:new /'],
    [
      'closes the chat behind the settings page without leaving the settings',
      inSettings,
      [],
      own,
      'settings – – draft:no-project:new –',
    ],
    [
      'keeps a chat that belongs to another user',
      inChat,
      [],
      { ...own, isCollaborator: true },
      'home – c1 conversation:c1 –',
    ],
    [
      'keeps a chat without a project',
      inChat,
      [],
      { id: null, isCollaborator: false },
      'home – c1 conversation:c1 –',
    ],
  ])(
    'the window selects another project only if the selected project is no longer in the list: %s',
    (_, selection, projects, open, expected) => {
      // The chooser takes the first project in the list. For [b, a] it would pick b, so the
      // expected a shows that it isn't consulted while the selected project is still listed.
      const step = getSelectionAfterProjectListChange(
        selection,
        projects,
        () => projects[0] ?? null,
        open,
      );
      expect(format(step)).toBe(expected);
    },
  );
});
