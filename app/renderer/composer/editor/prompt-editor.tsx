import { type ComponentType, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { PlainPromptField } from './plain-prompt-field';
import type { PromptField, PromptFieldProps } from './prompt-field';
import './prompt-editor.css';

type Field = ComponentType<PromptFieldProps & { autoFocus: boolean }>;

/** Kept, so that only the first chat of a window begins without it. */
let editor: Field | null = null;

async function loadEditor(): Promise<Field> {
  const { RichPromptEditor } = await import('./rich-prompt-editor');
  editor = RichPromptEditor;
  return editor;
}

/** Where a prompt is written, as formatted text that goes in and out as markdown. */
export function PromptEditor({ ref, defaultText, ...props }: PromptFieldProps) {
  const [Loaded, setLoaded] = useState(() => editor);
  const [start, setStart] = useState({ text: defaultText, hasFocus: false });
  const field = useRef<PromptField>(null);
  const wrapper = useRef<HTMLDivElement>(null);
  const isComposing = useRef(false);
  const takeOver = useRef<() => void>(null);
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
      takeOver.current = () => {
        takeOver.current = null;
        const hasFocus = wrapper.current?.contains(document.activeElement) ?? false;
        // At once: what is typed between the reading and the drawing would be lost.
        flushSync(() => {
          setStart(({ text }) => ({ text: field.current?.read() ?? text, hasFocus }));
          setLoaded(() => Editor);
        });
      };
      // An input method would lose the word that it is at.
      if (isMounted && !isComposing.current) takeOver.current();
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
        takeOver.current?.();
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
