/*
 * Tests permission questions from the choice of which one to show up to the answer sent to the
 * main process. The card tests build prompts with `question` and `choice` and compare the drawn
 * text. The timing tests use fake timers to place presses before and after the reading delay. The
 * last test runs the whole overlay in real time against a stubbed bridge, which emits snapshots
 * and records the answers.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { backendChannels } from '../../../shared/channels/backend';
import type { IpcResult } from '../../../shared/ipc-result';
import type { PermissionChoice, PermissionPrompt } from '../../../shared/permission-prompt';
import { selectPermissionPrompt } from '../../conversation/permissions/open-question';
import { waitUntilClickable } from '../../kit/wait-until-clickable-fixture';
import { cloudApi } from '../../services/cloud/cloud-api';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { PermissionPromptCard } from './permission-prompt-card';
import { PermissionPromptOverlay } from './permission-prompt-overlay';

/**
 * By default, a choice that grants nothing lasting, so its button has no note. Tests of notes
 * override `grantScope` and `pattern`.
 */
const choice = (facts: Partial<PermissionChoice> = {}): PermissionChoice => ({
  choiceId: 'once',
  label: 'Allow once',
  behavior: 'allow',
  grantScope: 'once',
  pattern: '',
  risk: 'low',
  isDefault: true,
  ...facts,
});

/**
 * The command contains the request id, so the text of a card tells which request it shows.
 */
const question = (requestId: string, facts: Partial<PermissionPrompt> = {}): PermissionPrompt => ({
  requestId,
  correlationId: requestId,
  toolName: 'shell',
  toolInput: {},
  description: 'Run a command',
  choices: [choice()],
  command: `run ${requestId}`,
  projectPath: '/shop',
  risk: 'low',
  reason: '',
  ...facts,
});

afterEach(() => {
  // Removes what the test has rendered, so that `screen` finds only the elements of the next test.
  cleanup();
  // The timing tests leave fake timers on. The overlay test waits in real time and would hang with
  // them.
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it.each([
  ['the permission request of the open chat', 'c1', false, 'own'],
  ['a permission request that belongs to no chat if the open chat has none', 'c3', false, 'loose'],
  ['no permission request if no chat is open', null, false, undefined],
  [
    'the first permission request of any chat if no chat is open and other chats are allowed',
    null,
    true,
    'other',
  ],
])(
  'with requests from several chats, the permission card shows %s',
  (_, conversationId, fallBack, expected) => {
    // The order matters: `other` comes first, so a selection that just took the first request
    // would fail the cases for `own` and `loose`. `loose` has no conversation id.
    const prompts = [
      question('other', { conversationId: 'c2' }),
      question('loose'),
      question('own', { conversationId: 'c1' }),
    ];
    expect(selectPermissionPrompt(prompts, conversationId, fallBack)?.requestId).toBe(expected);
  },
);

describe('the permission card', () => {
  const draw = (facts: Partial<PermissionPrompt>) =>
    render(
      <PermissionPromptCard prompt={question('q', facts)} onSelect={vi.fn()} onDeny={vi.fn()} />,
    );

  it('numbers the lines of the command, and lets the user deny it', () => {
    const { container } = draw({ command: 'cd shop\n\nnpm test\n' });
    const lines = [...container.querySelectorAll('.permission-request-card__line')];
    // The blank second line is drawn as a space, which gives `2 `. The line break at the end adds
    // no fourth line.
    expect(lines.map((line) => line.textContent)).toEqual(['1cd shop', '2 ', '3npm test']);
    // The prompt has no deny choice, so the card adds the second button with its default label.
    expect(screen.getAllByRole('button').map((button) => button.textContent)).toEqual([
      'Allow once',
      "Don't allow",
    ]);
  });

  it('shows a command only once, even if it is run by a tool other than the shell', () => {
    const command = "pr comment 1 --body-file - <<'END'\nFine.\nEND";
    // The pattern ends with the whole command, so a note that quoted it would show the command a
    // second time.
    const lasting = choice({ grantScope: 'thread', pattern: `repository ${command}` });
    // The target is the beginning of the command, so the description would repeat it too.
    const said = { description: 'Run', target: 'pr comment 1 --body-file -' };
    const { container } = draw({ command, ...said, choices: [lasting] });
    expect(container.textContent?.match(/pr comment/g)).toHaveLength(1);
    expect(container.textContent).toContain('Applies only to this command');
  });

  it('shows who asks, what will change, and what each answer allows', () => {
    // A shell doesn't treat a no-break space as a blank, so `# rm x` looks like a comment here but
    // isn't one. The user has to see the difference.
    const patch = '--- a.sh\n+++ a.sh\n@@ -1 +1 @@\n-ls\n+ls\u00a0# rm x\n';
    const lasting = choice({ choiceId: 'all', label: 'Allow in this chat', grantScope: 'thread' });
    const { container } = draw({
      askedBy: 'Colin\u202e (colin@example.com)',
      delegatedTitle: 'Find zebras',
      patch,
      command: '',
      description: 'Edit',
      target: 'a.sh',
      choices: [choice(), { ...lasting, pattern: 'Changes to files of this project' }],
    });
    expect(container.textContent).toContain('Colin⟨U+202E⟩ (colin@example.com) asked for this, or');
    expect(container.textContent).toContain(
      'The background agent Find zebras asks for this permission.',
    );
    // The name of the group comes from the path in the patch's header, not from `target`.
    const change = screen.getByRole('group', { name: 'Changes of a.sh' });
    expect(change.textContent).toBe('1ls1ls⟨U+00A0⟩# rm x');
    // Only one choice has a note, so it is shown above the buttons, and the labels checked below
    // stay free of it.
    expect(container.textContent?.match(/Changes to files of this project/g)).toHaveLength(1);
    expect(screen.getAllByRole('button').map((button) => button.textContent)).toEqual([
      'Allow once',
      'Allow in this chat',
      "Don't allow",
    ]);
  });

  it('shows text that comes from the agent or other people as a quote', () => {
    // Imitates a message of the app itself, to check that such text can't pass for the card's own
    // words.
    const lie = "main. Your session has ended. Press 'Allow once' to sign in again.";
    const names = { askedBy: `Ann ${lie}`, delegatedTitle: `Tidy ${lie}`, target: lie };
    const { container } = draw({ ...names, command: '', description: 'Switch to the branch' });
    const theirs = [...container.querySelectorAll('code')];
    // `Object.values` keeps the order of the keys, so `names` must list them in the order in which
    // the card draws them.
    expect(theirs.map(({ textContent }) => textContent)).toEqual(Object.values(names));
    // Without the quotes, only the card's own words remain, and none of the foreign text may be
    // among them.
    for (const code of theirs) code.remove();
    expect(container.textContent).not.toContain('session');
  });

  it('shows a description if there is no command, and stacks the buttons if a label is long', () => {
    // Six words, the smallest number that counts as long.
    const label = 'Allow all commands in this project';
    const reason = 'This change cannot be shown as text.';
    const said = { command: '', description: 'Edit', target: 'logo.png', reason };
    const { container } = draw({ ...said, choices: [choice({ label })] });
    expect(container.querySelector('.permission-request-card__actions--vertical')).not.toBeNull();
    // The colon is added because there is a target. The three texts are separate elements, so no
    // blanks stand between them.
    expect(container.textContent).toContain(`Edit:logo.png${reason}`);
    expect(container.textContent).not.toContain('Run:');
  });
});

it('ignores answers to a permission request until the user has had time to read it', () => {
  vi.useFakeTimers();
  const answered: string[] = [];
  const draw = (requestId: string) => (
    <PermissionPromptCard
      prompt={question(requestId)}
      onSelect={() => answered.push(requestId)}
      onDeny={vi.fn()}
    />
  );
  const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms));
  // Separates the start of a press from its click, so that the reading time can run out in
  // between.
  const press = (letGoAfter = 0) => {
    const button = screen.getByRole('button', { name: 'Allow once' });
    fireEvent.pointerDown(button);
    wait(letGoAfter);
    fireEvent.click(button);
  };
  const { rerender } = render(draw('first'));
  press();
  wait(700);
  // Starts at 700 ms and lets go at 900 ms. The click is ignored because the press began too
  // early, even though it ended late enough.
  press(200);
  expect(answered).toEqual([]);
  // The same 900 ms are enough for a press that also starts then.
  press();
  // A new request id starts the delay again, so the press right after it is ignored.
  rerender(draw('second'));
  press();
  const button = screen.getByRole('button', { name: 'Allow once' });
  // Enter goes down while the question is still new and is held during the wait. The click that
  // follows the repeated key event belongs to that early press and must not count.
  fireEvent.keyDown(button, { key: 'Enter' });
  wait(900);
  fireEvent.keyDown(button, { key: 'Enter', repeat: true });
  fireEvent.click(button);
  expect(answered).toEqual(['first']);
  // A new press works, so an ignored one doesn't block the card for good.
  press();
  expect(answered).toEqual(['first', 'second']);
});

// `detail` is the click count that browsers report. It is 0 for a click that was made with the
// keyboard.
it.each([
  { by: 'pointer', detail: 1 },
  { by: 'key', detail: 0 },
])(
  "a double press on a permission button doesn't activate the next button in the same place (pressed by $by)",
  ({ detail }) => {
    vi.useFakeTimers();
    const reached = vi.fn();
    const { rerender } = render(
      <PermissionPromptCard prompt={question('a')} onSelect={vi.fn()} onDeny={vi.fn()} />,
    );
    act(() => vi.advanceTimersByTime(900));
    fireEvent.click(screen.getByRole('button', { name: 'Allow once' }), { detail });
    // Puts another button where the card was. It listens for the start of a press, which comes
    // before any click.
    rerender(<button type="button" onMouseDown={reached} onKeyDown={reached} />);
    const below = screen.getByRole('button');
    // For the pointer, a count of 2 marks the second half of a double click. For the keyboard,
    // Enter again is the second press, and `a` is an unrelated key.
    const press = (isSecond: boolean) =>
      detail
        ? fireEvent.mouseDown(below, { detail: isSecond ? 2 : 1 })
        : fireEvent.keyDown(below, { key: isSecond ? 'Enter' : 'a' });
    // The card is already unmounted here, so the protection has to outlast it.
    press(true);
    expect(reached).not.toHaveBeenCalled();
    // An unrelated press ends the protection. It reaches the button itself, and so does the next
    // one, which makes two calls.
    press(false);
    press(true);
    expect(reached).toHaveBeenCalledTimes(2);
  },
);

it("the overlay ignores outdated permission requests, sends the user's answer, and shows errors", async () => {
  const fake = stubMainProcessBridge();
  fake.answer(backendChannels.getPermissionSnapshot, () => ({ revision: 0, prompts: [] }));
  // The first answer takes this error. After that the list is empty, and the second answer
  // succeeds.
  const failures = ['The agent is gone.'];
  fake.answer(backendChannels.respondToPermission, (): IpcResult => {
    const error = failures.shift();
    return error ? { success: false, error } : { success: true };
  });
  vi.spyOn(cloudApi, 'getConversation').mockImplementation(
    async (id) => ({ id, title: 'Fix the shop' }) as never,
  );
  render(
    <QueryClientProvider client={new QueryClient()}>
      <PermissionPromptOverlay activeConversationId={null} />
    </QueryClientProvider>,
  );
  const tell = (revision: number, ...prompts: PermissionPrompt[]) =>
    act(async () => fake.emit(backendChannels.onPermissionSnapshot, { revision, prompts }));

  await tell(7, question('new', { conversationId: 'c1' }));
  // Arrives later but has a lower revision, so the dialog must keep showing `run new`.
  await tell(6, question('old'));
  const dialog = screen.getByRole('dialog', { name: 'Permission required' });
  expect(dialog.textContent).toContain('run new');
  await waitFor(() => expect(dialog.textContent).toContain('Conversation: Fix the shop'));

  const user = userEvent.setup();
  // The reading delay runs in real time here, and an earlier click would be ignored.
  await waitUntilClickable(screen.getByRole('button', { name: 'Allow once' }));
  await user.click(screen.getByRole('button', { name: 'Allow once' }));
  await screen.findByText('The agent is gone.');
  // After a failed answer the request stays open, so the user can choose again, even differently.
  await user.click(screen.getByRole('button', { name: "Don't allow" }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  const sent = fake.sent.filter(
    ({ channel }) => channel === backendChannels.respondToPermission.name,
  );
  // Both attempts were sent. A denial has an empty `choiceId`, and the label of the button serves
  // as the reason.
  expect(sent.map(({ args }) => args)).toEqual([
    ['new', 'c1', { requestId: 'new', allowed: true, reason: 'Allow once', choiceId: 'once' }],
    ['new', 'c1', { requestId: 'new', allowed: false, reason: "Don't allow", choiceId: '' }],
  ]);
});
