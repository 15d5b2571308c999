import { type ComponentType, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { PlainPromptField } from './plain-prompt-field';
import type { PromptField, PromptFieldProps } from './prompt-field';
import './prompt-editor.css';

type Field = ComponentType<PromptFieldProps & { autoFocus: boolean }>;

/** The rich editor, or null until it has loaded. Until then, chats open with a plain text field. */
let editor: Field | null = null;

async function loadEditor(): Promise<Field> {
  const { RichPromptEditor } = await import('./rich-prompt-editor');
  editor = RichPromptEditor;
  return editor;
}

/** The text field for a prompt: a rich text editor whose text is read and set as markdown. */
export function PromptEditor({ ref, defaultText, ...props }: PromptFieldProps) {
  const [Loaded, setLoaded] = useState(() => editor);
  const [start, setStart] = useState({ text: defaultText, hasFocus: false });
  const field = useRef<PromptField>(null);
  const wrapper = useRef<HTMLDivElement>(null);
  const isComposing = useRef(false);
  const replacePlainField = useRef<() => void>(null);
  useImperativeHandle(
    ref,
    () => ({
      focus: () => field.current?.focus(),
      read: () => field.current?.read() ?? start.text,
      write: (text, caret) => field.current?.write(text, caret),
      open: (text) => field.current?.open(text),
    }),
    [start],
  );

  useEffect(() => {
    if (Loaded) return;
    let isMounted = true;
    const begin = async () => {
      const Editor = await loadEditor();
      replacePlainField.current = () => {
        replacePlainField.current = null;
        const hasFocus = wrapper.current?.contains(document.activeElement) ?? false;
        // Renders synchronously, because text that the user types before the editor appears would be lost.
        flushSync(() => {
          setStart(({ text }) => ({ text: field.current?.read() ?? text, hasFocus }));
          setLoaded(() => Editor);
        });
      };
      // Replacing the field while an input method is composing a word would lose that word.
      if (isMounted && !isComposing.current) replacePlainField.current();
    };
    begin().catch((error) => console.error('The prompt editor could not be loaded:', error));
    return () => {
      isMounted = false;
    };
  }, [Loaded]);

  return (
    <div
      ref={wrapper}
      className="prompt-editor"
      onCompositionStart={() => {
        isComposing.current = true;
      }}
      onCompositionEnd={() => {
        isComposing.current = false;
        replacePlainField.current?.();
      }}
    >
      {Loaded ? (
        <Loaded ref={field} defaultText={start.text} autoFocus={start.hasFocus} {...props} />
      ) : (
        <PlainPromptField ref={field} defaultText={start.text} {...props} />
      )}
    </div>
  );
}
