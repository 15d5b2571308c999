import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useOwnFilesQuestion } from './use-own-files-question';

afterEach(cleanup);

const names = ['logo.png', 'notes-mine.md'];

function Asking({ isProjectFolder, heard }: { isProjectFolder: boolean; heard: () => void }) {
  const { ask: askUser, dialog } = useOwnFilesQuestion();
  const begin = () => void askUser({ ownFiles: names, isProjectFolder }).then(heard);
  return (
    <>
      <button type="button" onClick={begin}>
        Begin
      </button>
      {dialog}
    </>
  );
}

function ask(isProjectFolder = false) {
  const heard = vi.fn();
  const { unmount } = render(<Asking {...{ isProjectFolder, heard }} />);
  fireEvent.click(screen.getByText('Begin'));
  return { heard, unmount };
}

it.each([
  ['Take along', { names, takesAlong: true }],
  ['Leave out', { names, takesAlong: false }],
  ['Cancel', null],
])("names the user's own files, and hears “%s”", async (label, said) => {
  const { heard } = ask();
  screen.getByText(/hasn't changed them: logo\.png, notes-mine\.md\.$/);
  fireEvent.click(screen.getByRole('button', { name: label }));
  await vi.waitFor(() => expect(heard).toHaveBeenCalledExactlyOnceWith(said));
});

it("leaves nothing out of the project's own folder, and ends with its place", async () => {
  const { heard, unmount } = ask(true);
  screen.getByText(/in your project folder: logo\.png, notes-mine\.md\.$/);
  expect(screen.queryByRole('button', { name: 'Leave out' })).toBeNull();
  unmount();
  await vi.waitFor(() => expect(heard).toHaveBeenCalledExactlyOnceWith(null));
});
