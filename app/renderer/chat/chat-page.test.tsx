/*
 * Tests the whole chat page against a simulated cloud service and a simulated bridge to the
 * desktop process. A test first calls `openWindow` with its responses, then renders `drawn` with
 * the props it cares about, and acts through the keyboard, the mouse or bridge events. The results
 * are read from the page, from the requests in `sent` or from the stores passed as props.
 * `openWindow` must come before rendering, because the providers need its answers for the session
 * and the runtime.
 */
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../bridge/fake-bridge';
import { BROWSER_ANNOTATION_IPC } from '../../features/browser-workspace/contract/annotations';
import { authChannels } from '../../shared/channels/auth';
import { backendChannels } from '../../shared/channels/backend';
import { sessionChannels } from '../../shared/channels/session';
import type { PermissionSnapshot } from '../../shared/permission-prompt';
import { UserPreferencesScope } from '../account/preferences/user-preferences';
import { GitContextRefreshProvider } from '../changes/git-context/git-context-provider';
import { projection, record, snapshot, text } from '../conversation/actor/actor-records-fixture';
import { ChatPageTransition } from '../frame/page-switcher';
import { waitUntilClickable } from '../kit/wait-until-clickable-fixture';
import type { ChatActions } from '../screen-interfaces';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { Project } from '../services/cloud/projects/project';
import { createServiceResponse, stubCloudService } from '../services/cloud/service-fixture';
import { setSearchTarget } from '../services/navigation/search-target';
import { PlatformProvider } from '../services/platform/platform-provider';
import { AuthProvider } from '../services/session/auth-provider';
import { createSessionSnapshot } from '../services/session/session-fixture';
import { createSnapshotStore } from '../services/snapshot-store';
import { ChatPage } from './chat-page';
import type { ChatPageProps, LatestUserTurn } from './chat-page-props';

// Replaces the editor with the plain text field that the window shows while the editor is loading.
vi.mock('../composer/editor/prompt-editor', async () => {
  // Vitest moves `vi.mock` above the imports, so the factory has to import the plain field itself.
  // The tests rely on a real text area, whose `value` they read.
  const { PlainPromptField } = await import('../composer/editor/plain-prompt-field');
  return { PromptEditor: PlainPromptField };
});

const model = { provider: 'openrouter', model_id: 'own' } as const;
/**
 * No provider has a key and the catalog is empty. Tests add an entry to the catalog, `openrouter:
 * true`, or both.
 */
const NO_PROVIDERS: ProviderAvailability = {
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: model,
  model_catalog: [],
};

/**
 * The least that the tests return for a chat. The responses use it as `path === … &&
 * CONVERSATION`, which gives false for other paths.
 */
const CONVERSATION = { id: 'c1', title: null, project_id: null, status: 'active' };

/** Simulates a signed-in user and a ready agent runtime. `answer` returns the cloud service's responses. */
function openWindow(answer: Parameters<typeof stubCloudService>[0]) {
  // The preferences are answered here, so tests needn't handle them. A falsy result of `answer`,
  // such as null or false, becomes a 404, while an empty object counts as a successful response.
  const service = stubCloudService((request) =>
    request.path === '/auth/me/preferences'
      ? { preferences: {}, is_persisted: false }
      : answer(request) || createServiceResponse({}, 404),
  );
  const { bridge } = service;
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
  bridge.answer(sessionChannels.getId, () => ({ success: true as const, sessionId: 'runtime' }));
  bridge.answer(backendChannels.getStatus, () => READY_BACKEND);
  return service;
}
// Unmounts the page before the globals are restored, so that the cleanup of effects still runs
// against the stubs.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Builds the page within the providers it needs. The cast hides props that are left out, so a test
 * that depends on one, such as `providersLoaded`, has to pass it. `props` comes last and overrides
 * the defaults. The result is an element and not a rendered page, so it can also be passed to
 * `rerender`.
 */
const drawn = (props: Partial<ChatPageProps>) => (
  <AuthProvider>
    <AccountQueryClientProvider accountId="ada">
      <UserPreferencesScope>
        <PlatformProvider>
          <GitContextRefreshProvider
            {...{ conversation: null, projectPath: null, remoteConversationId: null }}
            onConversationUpdated={() => {}}
          >
            <ChatPage
              {...({
                chatSessionKey: 'page',
                activeProject: null,
                projectSurface: {},
                availableProviders: NO_PROVIDERS,
                latestUserTurnChannel: createSnapshotStore(null),
                findViewportChannel: createSnapshotStore(null),
                chatActionsStore: createSnapshotStore(null),
                fileViewer: {},
                onBusyChange: () => {},
                onConversationUpdated: () => {},
                ...props,
              } as ChatPageProps)}
            />
          </GitContextRefreshProvider>
        </PlatformProvider>
      </UserPreferencesScope>
    </AccountQueryClientProvider>
  </AuthProvider>
);

it('delays a prompt until the model is known, and then sends it to that model', async () => {
  const { sent } = openWindow(({ path }) => (path === '/chat/conversations' ? {} : null));
  // Returns the body of the request that creates the chat, or undefined as long as none was sent.
  const made = () => sent.find(({ path }) => path === '/chat/conversations')?.body;

  const page = render(drawn({ conversationId: null, providersLoaded: false }));
  const field = await screen.findByRole<HTMLTextAreaElement>('textbox');
  await userEvent.type(field, 'Hello{Enter}');
  // The empty field shows that the page has accepted the prompt. Without this wait, the next check
  // could pass merely because Enter hasn't been handled yet.
  await waitFor(() => expect(field.value).toBe(''));
  expect(made()).toBeUndefined();

  const entry = { model_selection: model, model_id: 'own', label: 'Own', provider: 'openrouter' };
  const availableProviders = { ...NO_PROVIDERS, openrouter: true, model_catalog: [entry] };
  // Rerenders the same page instead of opening a new one, so the waiting prompt is kept and sent
  // as soon as the providers are loaded.
  page.rerender(drawn({ conversationId: null, providersLoaded: true, availableProviders }));
  await waitFor(() => expect(made()).toMatchObject({ model_selection: model }));
});

it('lets the user dismiss the error message of a chat that could not be loaded', async () => {
  // The conversation itself loads and just its messages fail, so the error has to come from the
  // projection.
  openWindow(({ path }) =>
    path.includes('/projection')
      ? createServiceResponse({ detail: 'Out of order' }, 500)
      : path === '/chat/conversations/c1' && CONVERSATION,
  );
  render(drawn({ conversationId: 'c1' }));
  await screen.findByText('Out of order');
  await userEvent.click(screen.getByRole('button', { name: /dismiss/i }));
  await waitFor(() => expect(screen.queryByText('Out of order')).toBeNull());
});

it('shows no alert about the model of a chat that could not be loaded', async () => {
  // Matches both the conversation and its messages, so nothing about this chat can be loaded.
  openWindow(({ path }) => path.includes('/c1') && createServiceResponse({ detail: 'Away' }, 503));
  const entry = { model_selection: model, model_id: 'own', label: 'Own', provider: 'openrouter' };
  // The catalog has a model, but `openrouter` isn't set, so its key is missing. This would
  // normally cause the alert.
  const availableProviders = { ...NO_PROVIDERS, model_catalog: [entry] };
  const page = render(drawn({ conversationId: 'c1', providersLoaded: true, availableProviders }));
  await screen.findByText('Away');
  expect(screen.queryByText(/Connect an API key/)).toBeNull();

  // The same providers do cause the alert in a new chat. This proves that the check above didn't
  // pass because of unsuitable test data.
  page.rerender(drawn({ conversationId: null, providersLoaded: true, availableProviders }));
  await screen.findAllByText(/Connect an API key/);
});

it('keeps the text in the composer if a new chat could not be created', async () => {
  openWindow(({ path }) =>
    path === '/chat/conversations' ? createServiceResponse({ detail: 'Away' }, 503) : null,
  );
  render(drawn({ conversationId: null, providersLoaded: true }));
  const field = await screen.findByRole<HTMLTextAreaElement>('textbox');
  // Clears the field first, because a draft of a new chat could remain from an earlier test and
  // would then precede 'Hello'.
  await userEvent.clear(field);
  await userEvent.type(field, 'Hello{Enter}');
  await screen.findByText(/Your message is saved/);
  expect(field.value).toBe('Hello');
});

it('skips the empty transcript of a new chat when the user presses Shift+Tab', async () => {
  openWindow(() => null);
  render(drawn({ conversationId: null, providersLoaded: true }));
  const field = await screen.findByRole('textbox');
  act(() => field.focus());
  // Collects the elements that get the focus on the way back from the composer. The final entry is
  // the body, which ends the loop.
  const visited: (Element | null)[] = [];
  // Goes to the beginning of the page, where no element has the focus.
  while (document.activeElement !== document.body) {
    await userEvent.tab({ shift: true });
    visited.push(document.activeElement);
  }
  // The body alone would give a length of 1. A larger number proves that Shift+Tab reached other
  // elements, so the next check isn't trivially true.
  expect(visited.length).toBeGreaterThan(1);
  expect(visited).not.toContain(screen.getByRole('region', { name: 'Conversation' }));
});

it("creates no chat in another person's project while that person's computer is offline, and says so in advance", async () => {
  const project = { id: 'p', name: 'Shop', access_role: 'member', shareable: true } as Project;
  // The host's absence is part of the project response and not of the `activeProject` prop, so the
  // page has to request it.
  const { sent } = openWindow(({ path }) =>
    path.startsWith('/projects/p') ? { ...project, is_host_away: true } : null,
  );
  render(drawn({ conversationId: null, activeProject: project, providersLoaded: true }));
  const field = await screen.findByRole<HTMLTextAreaElement>('textbox');
  // Waits for the notice before typing, which checks that the user is told in advance and not
  // after a failed attempt.
  await screen.findAllByText(/computer that runs this project’s chats is offline/);
  await userEvent.type(field, 'Hello{Enter}');
  // The prompt must stay in the field, because it was not sent. `toContain` allows for other
  // characters that Enter might add.
  expect(field.value).toContain('Hello');
  expect(sent.some(({ path }) => path === '/chat/conversations')).toBe(false);
});

// The columns are the end of the test's name, the fields that say who asked, and whether the
// composer is replaced. It is replaced just in the first row, where neither another person nor a
// subagent is named.
it.each([
  ['only after answering it', {}, true],
  ['if another person has asked for the permission', { askedBy: 'Colin' }, false],
  ['if a subagent has asked for the permission', { delegatedTitle: 'Find zebras' }, false],
])('during a permission request, the user can write a prompt %s', async (_, asker, isAway) => {
  const { bridge } = openWindow(({ path }) =>
    path.includes('/projection')
      ? projection(1, [])
      : path === '/chat/conversations/c1' && CONVERSATION,
  );
  const choice = { choiceId: 'once', label: 'Allow once', behavior: 'allow' };
  // `asker` is spread last, so its fields become part of the prompt that the bridge returns.
  const words = { command: 'ls', description: 'Run ls', reason: '', ...asker };
  const prompt = { requestId: 'q', correlationId: 'q', ...words, choices: [choice] };
  bridge.answer(
    backendChannels.getPermissionSnapshot,
    () => ({ revision: 1, prompts: [prompt] }) as unknown as PermissionSnapshot,
  );
  bridge.answer(backendChannels.respondToPermission, () => ({ success: true as const }));
  render(drawn({ conversationId: 'c1' }));
  const button = await screen.findByRole('button', { name: 'Allow once' });
  expect(screen.queryAllByRole('textbox')).toHaveLength(isAway ? 0 : 1);
  // In the other rows the text field is already there, so there is nothing to answer first.
  if (!isAway) return;
  await waitUntilClickable(button);
  await userEvent.click(button);
  const field = await screen.findByRole('textbox');
  // Once the request is answered, the composer must return and also take the focus, so the user
  // can type at once.
  await waitFor(() => expect(document.activeElement).toBe(field));
});

it('keeps the composer visible if the user is writing when an agent requests a permission', async () => {
  const { bridge } = openWindow(({ path }) =>
    path.includes('/projection')
      ? projection(1, [])
      : path === '/chat/conversations/c1' && CONVERSATION,
  );
  // Increases with each snapshot, so that a later one is newer than those before it.
  let revision = 0;
  // Emits the complete list of open requests. An ID that is missing from the next call has been
  // settled, and a call without IDs leaves no request open.
  const ask = (...requestIds: string[]) => {
    revision++;
    const prompts = requestIds.map((requestId) => ({ requestId, command: 'ls', choices: [] }));
    const snapshot = { revision, prompts } as unknown as PermissionSnapshot;
    return act(async () => bridge.emit(backendChannels.onPermissionSnapshot, snapshot));
  };
  render(drawn({ conversationId: 'c1' }));
  const field = await screen.findByRole<HTMLTextAreaElement>('textbox');
  await userEvent.type(field, 'Half a ');
  // The requests arrive in the middle of a sentence. The rest is typed without clicking the field
  // again, so lost focus would also lose letters.
  await ask('a', 'b');
  await userEvent.keyboard('prompt');
  expect(document.activeElement).toBe(field);
  // Moves the focus to the card. The next snapshot settles request 'a' while 'b' stays open, and
  // the composer must survive this too.
  act(() => screen.getByRole('button', { name: "Don't allow" }).focus());
  await ask('b');
  // `isConnected` proves that it is still the same element. If the composer had been replaced and
  // created again, the expression would be false even if the text had been restored.
  expect(field.isConnected && field.value).toBe('Half a prompt');

  await ask();
  // Now the user isn't writing and no request is open, so the next request replaces the composer,
  // although the field still contains a draft.
  act(() => field.blur());
  await ask('c');
  expect(screen.queryByRole('textbox')).toBeNull();
});

/** Opens a chat whose composer is replaced by a permission request. The chat must not have a draft from another test. */
async function openChatWithPermissionRequest(id: string) {
  // The ID is part of the path, so each caller can use its own chat and no draft is shared between
  // them.
  const { bridge } = openWindow(({ path }) =>
    path.includes('/projection')
      ? projection(1, [])
      : path === `/chat/conversations/${id}` && { ...CONVERSATION, id },
  );
  const choice = { choiceId: 'once', label: 'Allow once', behavior: 'allow' };
  const prompts = [{ requestId: 'a', correlationId: 'a', command: 'ls', choices: [choice] }];
  const permissions = { revision: 1, prompts } as unknown as PermissionSnapshot;
  // A mock function, so that tests can check whether the request was answered by accident.
  const respond = vi.fn(() => ({ success: true as const }));
  bridge.answer(backendChannels.getPermissionSnapshot, () => permissions);
  bridge.answer(backendChannels.respondToPermission, respond);
  const chatActionsStore = createSnapshotStore<ChatActions | null>(null);
  render(
    <ChatPageTransition chatSessionKey={id} focusesTextFieldOnOpen placeholder="Loading">
      {drawn({ conversationId: id, chatActionsStore })}
    </ChatPageTransition>,
  );
  const button = await screen.findByRole('button', { name: 'Allow once' });
  await waitUntilClickable(button);
  // The tests that use this helper start without a composer. If it were still visible, they would
  // prove nothing about its return.
  expect(screen.queryByRole('textbox')).toBeNull();
  return { bridge, button, respond, chatActionsStore };
}

it('shows the composer again, with everything typed, if the user types while a permission request replaces it', async () => {
  const { button, respond } = await openChatWithPermissionRequest('typing');
  act(() => button.focus());
  // The text contains spaces, and a space presses a focused button. The composer must therefore
  // have the focus after the first letter, or the permission would be granted while typing.
  await userEvent.keyboard('Also run it');
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  expect(field.value).toBe('Also run it');
  // Compares the exact value, so the text field must come after the button in the document, and
  // neither may contain the other.
  expect(button.compareDocumentPosition(field)).toBe(Node.DOCUMENT_POSITION_FOLLOWING);
  expect(respond).not.toHaveBeenCalled();

  // With the button focused again, a space as the first key must still press it. Typing may bring
  // the composer back only for keys that write text.
  act(() => button.focus());
  await userEvent.keyboard(' ');
  await waitFor(() => expect(respond).toHaveBeenCalledOnce());
});

it('shows the composer again, with the pasted text, if the user pastes while a permission request replaces it', async () => {
  const { button } = await openChatWithPermissionRequest('pasting');
  act(() => button.focus());
  // `userEvent.paste` sends no key events, so the shortcut is sent separately. The composer has to
  // appear on the key press, because the paste event that follows needs a field to go to.
  fireEvent.keyDown(button, { key: 'v', keyCode: 86, ctrlKey: true });
  await userEvent.paste('Also run it');
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Also run it');
});

it('shows the composer again, with everything typed, if the user annotates a page while a permission request replaces it', async () => {
  const { bridge, chatActionsStore } = await openChatWithPermissionRequest('annotating');
  // The page chooses this ID when annotating starts. The simulated submission must repeat it to
  // belong to the same session.
  let modeId = '';
  bridge.answer(BROWSER_ANNOTATION_IPC.pick, (request) => {
    modeId = request.modeId;
    // Never resolves, so the annotation mode stays open until the test reports the submission
    // itself.
    return new Promise(() => {});
  });
  await act(async () => void chatActionsStore.getSnapshot()?.pageMarking?.toggle('w', 't'));
  // Starting to annotate must not bring the composer back. That happens after the submission.
  expect(screen.queryByRole('textbox')).toBeNull();
  // Simulates the annotated page, which has the focus and still receives the first letters after the Enter key.
  const page = Object.assign(document.createElement('button'), { lastTypedText: '\rAls' });
  document.body.append(page);
  page.focus();
  // The page has already received '\rAls', where the carriage return stands for the Enter key. The
  // composer has to take over 'Als' without that key, so that 'o run it' completes the text to
  // 'Also run it'.
  act(() => bridge.emit(BROWSER_ANNOTATION_IPC.onSubmitted, { modeId, isSubmitted: true }));
  page.remove();
  await userEvent.keyboard('o run it');
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  // The rest was typed without focusing anything in the test, so the composer must have taken the
  // focus from the page.
  expect(document.activeElement).toBe(field);
  expect(field.value).toBe('Also run it');
});

it('says that the connection is interrupted next to the message field if the side panel covers the transcript', async () => {
  // The turn is being processed, and `control` names it as the active command. Together they make
  // the page show a running turn, which the wait for 'Working for' confirms.
  const running = record('t', { state: 'processing', execution_sequence: 1 });
  const control = { phase: 'running', active_command_id: 't' } as const;
  const { bridge } = openWindow(({ path }) =>
    path.includes('/projection')
      ? projection(1, [running], { control })
      : path === '/chat/conversations/c1' && CONVERSATION,
  );
  render(drawn({ conversationId: 'c1', isPanelFullscreen: true }));
  await screen.findByText(/^Working for/);
  const controls = document.querySelector<HTMLElement>('.chat-controls') as HTMLElement;
  // Searches just the controls, because the transcript may show the same notice behind the panel.
  // Checking before the disconnect proves that the event causes it.
  expect(within(controls).queryByText(/^Connection interrupted/)).toBeNull();
  await act(async () => bridge.emit(backendChannels.onDisconnect));
  await within(controls).findByText(/^Connection interrupted/);
});

it('focuses the composer whenever a passage from the side panel is added', async () => {
  openWindow(({ path }) => path === '/chat/conversations/c1' && CONVERSATION);
  const chatActionsStore = createSnapshotStore<ChatActions | null>(null);
  render(drawn({ conversationId: 'c1', chatActionsStore }));
  const field = await screen.findByRole('textbox');
  // Adds the same passage twice. A composer that takes the focus just for the first passage, or
  // when the passage changes, would fail in the second round.
  for (let time = 0; time < 2; time += 1) {
    // Removes the focus first, as it would otherwise already be in the field and the check would
    // prove nothing.
    act(() => field.blur());
    act(() => {
      const passage = { text: 'Too small', messageId: 'pull-request-1', blockId: 'comment-1' };
      chatActionsStore.getSnapshot()?.addSelectedTextPill(passage);
    });
    await waitFor(() => expect(document.activeElement).toBe(field));
  }
});

it('reads the files on another computer again when a chat is opened', async () => {
  const conversation = { ...CONVERSATION, updated_at: '2026-01-01T10:00:00Z' };
  openWindow(({ path }) => path === '/chat/conversations/c1' && conversation);
  // The ID of a remote conversation tells the page that the files are on another computer. No
  // project is set, so the refresh can't depend on one.
  const projectSurface = { remoteConversationId: 'c1' } as ChatPageProps['projectSurface'];
  const fileViewer = { refreshProjectFiles: vi.fn() } as unknown as ChatPageProps['fileViewer'];
  render(drawn({ conversationId: 'c1', projectSurface, fileViewer }));
  // Exactly once, so a second refresh that has happened by then fails the test.
  await waitFor(() => expect(fileViewer.refreshProjectFiles).toHaveBeenCalledOnce());
});

it("showing old messages from a search doesn't restore their suggestions or repeat their actions", async () => {
  // A completed call of a deployment tool. In a live turn it would be reported through
  // `onDeploymentToolUsed`, which must not happen for an old message.
  const published = {
    type: 'timeline_block',
    data: {
      block_id: 'b',
      kind: 'assistant_trace',
      order: 0,
      groups: [
        {
          tool_calls: [
            { tool_call_id: 't', tool_name: 'publish_current_workspace', status: 'completed' },
          ],
        },
      ],
    },
  };
  const step = { id: 'go', label: 'Add a cart', prompt: 'Add a cart' };
  const units = [text('Done'), published, { type: 'next_actions', data: { actions: [step] } }];
  const ended = { status: 'completed' as const, units };
  // Creates a finished turn at the given place in the chat. `facts` is spread last, so the old
  // turn can add the tool call and the suggestion to its snapshot.
  const turn = (id: string, place: number, facts = {}) =>
    record(id, {
      actor_sequence: place,
      execution_sequence: place,
      state: 'processed',
      snapshot: snapshot(id, 1, { status: 'completed', execution_sequence: place, ...facts }),
    });
  const ends = { has_more_before: false, has_more_after: true };
  openWindow(({ path }) => {
    // The path around a search match is checked first and returns the old turn at place 1. The
    // ordinary projection returns the new turn at place 9.
    if (path.includes('/around')) {
      return { projection: projection(2, [turn('old', 1, ended)], { has_more: false }), ...ends };
    }
    return path.includes('/projection')
      ? projection(2, [turn('new', 9)], { has_more: true })
      : path === '/chat/conversations/c1' && CONVERSATION;
  });
  const latestUserTurnChannel = createSnapshotStore<LatestUserTurn | null>(null);
  const onDeploymentToolUsed = vi.fn();
  render(drawn({ conversationId: 'c1', latestUserTurnChannel, onDeploymentToolUsed }));
  const latestPrompt = () => latestUserTurnChannel.getSnapshot()?.text;
  // Waits for the live messages before searching, so that the later checks compare against a known
  // latest prompt.
  await waitFor(() => expect(latestPrompt()).toBe('Prompt new'));

  // Switches the transcript to the old turn. The text awaited next shows that its messages are on
  // the screen, which the checks for missing effects depend on.
  act(() => setSearchTarget('c1', 'old-user'));
  await screen.findByText('Viewing historical search match');
  // The sidebar's prompt must still come from the live turn, although the transcript shows an
  // older one.
  expect(latestPrompt()).toBe('Prompt new');
  expect(onDeploymentToolUsed).not.toHaveBeenCalled();
  expect(screen.queryByText('Add a cart')).toBeNull();
  // The search target is set outside the rendered tree, so unmounting alone might leave it in
  // place for a later test.
  act(() => setSearchTarget('c1', null));
});
