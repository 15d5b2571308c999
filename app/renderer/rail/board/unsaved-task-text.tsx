import { Button } from '../../kit';
import { useCopyToClipboard } from '../../kit/use-copy-to-clipboard';
import type { TaskEdit } from './task-edit';

interface UnsavedTaskTextProps {
  edit: TaskEdit;
  onDiscard(): void;
}

/**
 * If someone else has removed a task from the board, shows the user's unsaved text for it, so that the user can copy
 * it.
 */
export function UnsavedTaskText({ edit, onDiscard }: UnsavedTaskTextProps) {
  const { copied, copy } = useCopyToClipboard();
  const text = [edit.title?.text, edit.description?.text].filter(Boolean).join('\n\n');
  return (
    <section className="task-drawer" aria-label="Unsaved text">
      <div className="task-drawer__body">
        <p role="status">This task was removed from the board. Your unsaved text:</p>
        <blockquote className="lost-edit">{text}</blockquote>
      </div>
      <footer>
        <Button variant="outline" size="sm" onClick={() => void copy(text)}>
          {copied ? 'Copied' : 'Copy text'}
        </Button>
        <Button variant="ghost" size="sm" onClick={onDiscard}>
          Discard
        </Button>
      </footer>
    </section>
  );
}
