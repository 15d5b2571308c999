/*
 * Checks the question about committing the user's own files by driving the real hook through a
 * small host component. A click on “Begin” calls the hook's `ask` function, which shows the
 * dialog, and a spy receives the value with which the returned promise resolves. The tests then
 * read the dialog's text and either press one of its buttons or unmount the component to see which
 * answer arrives.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useAskToCommitUserChanges } from './use-own-files-question';

afterEach(cleanup);

const names = ['logo.png', 'notes-mine.md'];

/**
 * Derived from the hook's own signature, so the tests accept exactly the fields that `ask`
 * accepts.
 */
type More = Partial<Parameters<ReturnType<typeof useAskToCommitUserChanges>['ask']>[0]>;

function Asking({ more, heard }: { more: More; heard: () => void }) {
  const { ask: askUser, dialog } = useAskToCommitUserChanges();
  // `more` is spread last, so a test can replace the default `ownFiles` as well as add other
  // fields.
  const begin = () => void askUser({ ownFiles: names, ...more }).then(heard);
  return (
    <>
      <button type="button" onClick={begin}>
        Begin
      </button>
      {dialog}
    </>
  );
}

function ask(more: More = {}) {
  const heard = vi.fn();
  const { unmount } = render(<Asking {...{ more, heard }} />);
  fireEvent.click(screen.getByText('Begin'));
  return { heard, unmount };
}

it.each([
  ['Include', { names, takesAlong: true }],
  ['Leave out', { names, takesAlong: false }],
  ['Cancel', null],
])(
  "the dialog about committing the user's own files returns the user's choice after a click on “%s”",
  async (label, said) => {
    const { heard } = ask();
    screen.getByText(
      /files that you have changed, but the agent has not: logo\.png, notes-mine\.md\. If you leave these files out/,
    );
    fireEvent.click(screen.getByRole('button', { name: label }));
    // The click resolves the promise, but `then` callbacks run later, so the spy has to be
    // awaited.
    await vi.waitFor(() => expect(heard).toHaveBeenCalledExactlyOnceWith(said));
  },
);

it("the dialog about committing the user's own files lists all of these files, even if there are hundreds", () => {
  const ownFiles = Array.from({ length: 300 }, (_, place) => `${place}.md`);
  ask({ ownFiles });
  screen.getByText((text) => text.includes(`: ${ownFiles.join(', ')}.`));
});

it("the dialog about committing the user's own files has no “Leave out” button if the chat works in the project folder", async () => {
  const { heard, unmount } = ask({ isProjectFolder: true });
  screen.getByText(/in your project folder: logo\.png, notes-mine\.md\.$/);
  expect(screen.queryByRole('button', { name: 'Leave out' })).toBeNull();
  // Nobody has answered at this point. The hook's effect cleanup answers the waiting question with
  // null, so the caller isn't left with a promise that never settles.
  unmount();
  await vi.waitFor(() => expect(heard).toHaveBeenCalledExactlyOnceWith(null));
});

it("the dialog about committing the user's own files also lists files that the agent has edited further, and the user's unpushed commits", () => {
  ask({ reworkedFiles: ['notes-mine.md'] });
  screen.getByText(
    /files that you have changed, but the agent has not: logo\.png\. .* new files of yours that the agent has changed or moved: notes-mine\.md\. If you leave these files out/,
  );
  // Removes the first dialog and its “Begin” button. Otherwise `getByText('Begin')` in the next
  // `ask` would find two buttons and throw.
  cleanup();
  ask({ isProjectFolder: true, ownCommits: { branch: 'main', subjects: ['Try a cart'] } });
  screen.getByText(/your commits on main that aren’t on GitHub yet: “Try a cart”\.$/);
});
