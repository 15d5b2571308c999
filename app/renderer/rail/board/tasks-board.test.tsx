/*
 * Tests the task board as a user sees it, with the real store, the real drafts and a faked
 * service. Tests act through roles and labels, and then check the screen, the service's tasks or
 * the requests sent. Changing `board` directly plays the part of another user, whose change stays
 * unseen until the store loads again. Unsent text lives outside the component, which is why many
 * tests unmount the board and render it again.
 */
import {
  act,
  cleanup,
  createEvent,
  fireEvent,
  render,
  screen,
  within,
} from '@testing-library/react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { ACTION_SNACKBAR_EVENT, type ActionSnackbarDetail } from '../../services/action-snackbar';
import { deleteUnsentTexts } from '../../services/kept-texts/kept-texts-fixture';
import { TASK_DRAG_TYPE } from './task-card';
import { taskDrafts } from './task-drafts';
import { createServiceTask, stubTasksService } from './task-fixture';
import { TaskStore } from './task-store';
import { TasksBoard } from './tasks-board';

let unfollow = () => {};
// The board is unmounted first, because stopping the store publishes an empty state that would
// otherwise render it again. Drafts outlive the board, so they must be deleted or the next test
// would start with them.
afterEach(() => {
  cleanup();
  unfollow();
  deleteUnsentTexts();
  vi.unstubAllGlobals();
});

async function showBoard(...tasks: ReturnType<typeof createServiceTask>[]) {
  const service = stubTasksService(...tasks);
  const store = new TaskStore();
  unfollow = store.follow();
  // Without a folder, the store doesn't check pull requests, so no such request gets in the way.
  store.enter('shop', null);
  const show = () =>
    render(<TasksBoard projectId="shop" store={store} onHeaderActionsChange={() => {}} />);
  show();
  await screen.findByRole('region', { name: 'Backlog' });
  // Renders a new board with the same store. Whatever the old component held in its own state is
  // lost, so text that is still there afterwards must come from the drafts.
  const reopen = () => {
    cleanup();
    show();
  };
  return { ...service, store, reopen };
}

const column = (name: string) => screen.getByRole('region', { name });
const open = (title: RegExp) => fireEvent.click(screen.getByRole('button', { name: title }));
const drawer = () => within(screen.getByTestId('task-details-drawer'));

/**
 * Returns whether the column accepted the drag, since a browser only allows a drop if `dragover`
 * is prevented. The drop is fired in either case, so the column's check on dropping is tested too.
 */
function drag(type: string, id: string, onto: HTMLElement) {
  const dataTransfer = { types: [type], getData: () => id, dropEffect: '' };
  const over = createEvent.dragOver(onto, { dataTransfer });
  fireEvent(onto, over);
  fireEvent.drop(onto, { dataTransfer });
  return over.defaultPrevented;
}

it('dragging a task’s card to another column moves the task, and dropping it on its own column does nothing', async () => {
  const { lines } = await showBoard(createServiceTask(1));
  expect(drag('text/plain', 'task-1', column('Done'))).toBe(false);
  // The task already has this status, so the store returns before sending anything.
  drag(TASK_DRAG_TYPE, 'task-1', column('Backlog'));
  // No task has this ID, so this must not send a request either. Of the four drops, only the last
  // one leads to a move.
  drag(TASK_DRAG_TYPE, 'unknown', column('Done'));
  expect(drag(TASK_DRAG_TYPE, 'task-1', column('Done'))).toBe(true);
  await within(column('Done')).findByText('Task 1');
  expect(lines().filter((line) => line.startsWith('POST'))).toEqual([
    'POST /projects/shop/tasks/task-1/move',
  ]);
});

it('if someone else has moved a task first, the error offers to show the task', async () => {
  const { board } = await showBoard(createServiceTask(1), createServiceTask(2));
  // The screen still shows version 1 in Backlog. The move therefore fails, and the reload that
  // follows puts the card into Review, not Done.
  Object.assign(board.tasks[0] ?? {}, { status: 'review', version: 2 });
  drag(TASK_DRAG_TYPE, 'task-1', column('Done'));
  await within(column('Review')).findByText('Task 1');
  const show = screen.getByRole('button', { name: 'Show T-1' });
  // `fireEvent.click` doesn't move the focus as a real click can, so the button is focused by
  // hand. The focus must then go into the drawer.
  show.focus();
  fireEvent.click(show);
  expect(drawer().getByText('Review')).toBeTruthy();
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Close task details');
});

it('if an edited task can’t be saved, the editor opens again with the typed text', async () => {
  const { board } = await showBoard(createServiceTask(1));
  open(/Task 1/);
  fireEvent.click(drawer().getByRole('button', { name: 'Task 1' }));
  const title = () => drawer().getByRole<HTMLInputElement>('textbox', { name: /Edit title/ });
  // A blank title must not be submitted. The editor has to stay open, because `title()` throws on
  // the next line but one if there is no text box.
  fireEvent.change(title(), { target: { value: ' ' } });
  fireEvent.keyDown(title(), { key: 'Enter' });
  fireEvent.change(title(), { target: { value: 'Typed ' } });
  board.isAway = true;
  fireEvent.keyDown(title(), { key: 'Enter' });
  // The editor closes at once, before the service has answered. It only comes back when the save
  // fails.
  expect(drawer().queryByRole('textbox')).toBeNull();
  await screen.findByRole('alert');
  // The text returns exactly as typed, including the space at its end.
  expect(title().value).toBe('Typed ');

  board.isAway = false;
  fireEvent.keyDown(title(), { key: 'Enter' });
  await drawer().findByRole('button', { name: 'Typed' });
  expect(screen.queryByRole('alert')).toBeNull();
});

it('a task’s unsaved text is restored when the board is reopened, and saving it doesn’t overwrite a title that another user has changed', async () => {
  const { board, store, reopen } = await showBoard(createServiceTask(1), createServiceTask(2));
  open(/Task 2/);
  fireEvent.click(drawer().getByRole('button', { name: 'No description' }));
  const description = () => drawer().getByRole('textbox', { name: /description/ });
  fireEvent.change(description(), { target: { value: 'Typed' } });
  reopen();
  // The drawer and its editor are open again without a click on the card.
  expect(description()).toHaveProperty('value', 'Typed');

  // The other user changes both fields, but only the description is being edited here.
  Object.assign(board.tasks[1] ?? {}, { title: 'Other', description: 'By ann', version: 2 });
  await act(() => store.refresh());
  // The other user's description is shown before saving, so that it isn't replaced unnoticed.
  expect(drawer().getByRole('status').textContent).toContain('By ann');
  fireEvent.click(drawer().getByRole('button', { name: /^Save/ }));
  await drawer().findByRole('button', { name: 'Typed' });
  // The typed description wins, while the title that wasn't edited keeps the other user's value.
  expect(board.tasks[1]).toMatchObject({ title: 'Other', description: 'Typed' });

  fireEvent.click(drawer().getByRole('button', { name: 'Other' }));
  fireEvent.change(description(), { target: { value: 'Given up' } });
  reopen();
  fireEvent.click(drawer().getByRole('button', { name: /^Cancel/ }));
  // Cancel drops the restored draft and shows the last saved description, not “Given up”.
  expect(drawer().getByRole('button', { name: 'Typed' })).toBeTruthy();
});

it('if someone else archives a task, the user’s unsaved text for it stays visible', async () => {
  const { board, store } = await showBoard(createServiceTask(1), createServiceTask(2));
  open(/Task 1/);
  fireEvent.click(drawer().getByRole('button', { name: 'No description' }));
  const description = drawer().getByRole('textbox', { name: /description/ });
  fireEvent.change(description, { target: { value: 'Typed' } });
  // Removing the task from the service has the same effect on the next list as another user
  // archiving it.
  board.tasks.shift();
  await act(() => store.refresh());
  expect(screen.getByText('Typed')).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: 'Discard' }));
  expect(screen.queryByText('Typed')).toBeNull();
});

it('the title of a new task stays in its field until the task is added or the user presses Escape', async () => {
  const { reopen } = await showBoard();
  fireEvent.click(screen.getByRole('button', { name: 'Add a task' }));
  // Returns null if the field is closed, which the last step needs. The tests for adding a task
  // use a version that throws instead.
  const field = () => screen.queryByRole<HTMLTextAreaElement>('textbox', { name: /new task/ });
  fireEvent.change(field() as HTMLElement, { target: { value: 'Begun' } });
  reopen();
  expect(field()?.value).toBe('Begun');
  fireEvent.keyDown(field() as HTMLElement, { key: 'Escape' });
  reopen();
  expect(field()).toBeNull();
});

describe('adding a task', () => {
  const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: /new task/ });
  const type = (value: string) => fireEvent.change(field(), { target: { value } });
  const enter = () => fireEvent.keyDown(field(), { key: 'Enter' });

  it('sends the title only once, and returns it to the field if the service refuses it', async () => {
    const { board, reopen } = await showBoard();
    fireEvent.click(screen.getByRole('button', { name: 'Add a task' }));
    board.isAway = true;
    type('Once');
    enter();
    type('Next');
    // The request is still running when the board is unmounted. Its failure must reach the board
    // that is rendered next.
    reopen();
    await screen.findByRole('alert');
    // The refused title goes before the text typed since, on a line of its own, so neither is
    // lost.
    expect(field().value).toBe('Once\nNext');
    board.isAway = false;
    type('Once');
    enter();
    // Typed while “Once” is being sent. When that succeeds, the field must not be cleared.
    type('Next');
    await within(column('Backlog')).findByText('Once');
    expect(field().value).toBe('Next');
    expect(board.tasks.map(({ title }) => title)).toEqual(['Once']);
  });

  it('doesn’t add a second task if the window was closed before the service responded', async () => {
    const { board, reopen } = await showBoard();
    // The service already has this task, but the draft still counts as unsent, as if the answer
    // never arrived.
    const lost = { id: 'given', title: 'Once' };
    board.tasks.push(createServiceTask(1, lost));
    taskDrafts.saveUnsentTasks('shop', [lost]);
    reopen();
    // The reopened board sends the draft again with the ID `given`. The service recognizes it and
    // returns the existing task, after which the draft is removed.
    await vi.waitFor(() => expect(taskDrafts.getUnsentTasks('shop')).toEqual([]));
    expect(screen.queryByRole('textbox')).toBeNull();
    expect(board.tasks).toHaveLength(1);
  });
});

it('while a task is being edited, Escape first ends the edit, and then closes the task', async () => {
  await showBoard(createServiceTask(1));
  open(/Task 1/);
  fireEvent.click(drawer().getByRole('button', { name: 'No description' }));
  fireEvent.keyDown(drawer().getByRole('textbox', { name: /description/ }), { key: 'Escape' });
  // The first Escape has brought the button back in place of the text box. Had it closed the
  // drawer as well, this lookup would throw.
  fireEvent.keyDown(drawer().getByRole('button', { name: 'No description' }), { key: 'Escape' });
  expect(screen.queryByTestId('task-details-drawer')).toBeNull();
  // The focus returns to the card from which the task was opened.
  expect(document.activeElement?.textContent).toContain('Task 1');
});

it('a task’s title is never interpreted as HTML, and its pull requests only link to web addresses', async () => {
  const reference = (number: number, url: string) => ({
    repository_full_name: 'ann/notes',
    number,
    url,
  });
  await showBoard(
    createServiceTask(1, {
      title: '<img src=x>',
      implementation_refs: [
        reference(7, 'https://github.com/ann/notes/pull/7'),
        reference(8, 'javascript:alert(1)'),
      ],
    }),
  );
  open(/<img src=x>/);
  // The number stays visible as plain text even though its URL isn't a web address, so only #7 is
  // a link.
  expect(drawer().getByText('#8')).toBeTruthy();
  expect(
    drawer()
      .getAllByRole('link')
      .map(({ textContent }) => textContent),
  ).toEqual(['#7']);
});

it('a task is archived after a few seconds, unless the user clicks “Undo”', async () => {
  await showBoard(createServiceTask(1), createServiceTask(2));
  // Collects the offers to undo, so that the test can end each one itself instead of waiting for
  // the delay.
  const offers: ActionSnackbarDetail[] = [];
  const hear = ({ detail }: CustomEvent<ActionSnackbarDetail>) => offers.push(detail);
  window.addEventListener(ACTION_SNACKBAR_EVENT, hear);
  const archive = () => {
    open(/Task 1/);
    fireEvent.click(drawer().getByRole('button', { name: 'Archive' }));
  };
  const card = () => screen.queryByRole('button', { name: /Task 1/ });
  archive();
  // The card is busy from the moment of the click, although nothing has been sent yet.
  expect(card()?.getAttribute('aria-busy')).toBe('true');
  act(() => void offers[0]?.onUndo());
  expect(card()?.getAttribute('aria-busy')).toBeNull();

  archive();
  // Ends the second offer as if its time had run out, which sends the request.
  offers[1]?.onAutoClose?.();
  await vi.waitFor(() => expect(card()).toBeNull());
  // The archived task's card had the focus. Now that the card is removed, the next card must have it.
  expect(document.activeElement).toBe(screen.getByRole('button', { name: /Task 2/ }));
  window.removeEventListener(ACTION_SNACKBAR_EVENT, hear);
});
