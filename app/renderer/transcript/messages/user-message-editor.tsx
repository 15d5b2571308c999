import { LoaderCircle } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, Icon, Textarea } from '../../kit';

interface UserMessageEditorProps {
  content: string;
  /** Rejects, and says why elsewhere, when the prompt was not taken. */
  onResubmit(text: string): Promise<void>;
  onClose(): void;
}

export function UserMessageEditor({ content, onResubmit, onClose }: UserMessageEditorProps) {
  const [text, setText] = useState(content);
  const [isSending, setSending] = useState(false);
  const isBlank = !text.trim();
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    const end = field.current?.value.length ?? 0;
    field.current?.focus();
    field.current?.setSelectionRange(end, end);
  }, []);

  async function submit(event?: FormEvent) {
    event?.preventDefault();
    if (isSending || isBlank) return;
    setSending(true);
    try {
      await onResubmit(text);
      onClose();
    } catch {
      setSending(false);
      // The button that had the focus was disabled.
      field.current?.focus();
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape' && !isSending) {
      event.stopPropagation();
      onClose();
    } else if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) {
      event.preventDefault();
      void submit();
    }
  }

  return (
    <form className="chat-user-message-editor" onSubmit={(event) => void submit(event)}>
      <Textarea
        ref={field}
        aria-label="Edit prompt"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <footer>
        <Button variant="outline" size="sm" disabled={isSending} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" size="sm" disabled={isSending || isBlank}>
          {isSending && <Icon icon={LoaderCircle} size={14} className="is-spinning" />}
          {isSending ? 'Sending…' : 'Send'}
        </Button>
      </footer>
    </form>
  );
}
