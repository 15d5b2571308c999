import { Editor, type EditorOptions } from '@tiptap/core';
import type { Node as DocumentNode } from '@tiptap/pm/model';
import { EditorState, Selection } from '@tiptap/pm/state';
import { createContentComponent, EditorContent } from '@tiptap/react';
import { useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { isComposingText } from '../../kit/input-method-keys';
import { runWhenIdle } from '../../kit/run-when-idle';
import { getTextDirectionClass } from '../../kit/text-direction';
import { useLatest } from '../../kit/use-latest';
import { onBeforePageUnload } from '../../services/on-before-page-unload';
import { createTextChangeDebouncer, type TextChangeDebouncer } from './debounced-text';
import { getMarksSharedByBothSidesOfCursor } from './mark-edges';
import { copy, pasteIntoPrompt } from './prompt-clipboard';
import { documentToMarkdown, markdownToDocument } from './prompt-document';
import { promptEditorExtensions } from './prompt-editor-extensions';
import type { CaretPlace, PromptFieldProps } from './prompt-field';
import { startNewLine } from './start-new-line';

const STRUCTURES = ['listItem', 'blockquote', 'codeBlock', 'heading'];

function isBlank(document: DocumentNode): boolean {
  let hasContent = false;
  document.descendants((node) => {
    if (node.isText) hasContent ||= Boolean(node.text?.trim());
    else if (node.isLeaf) hasContent ||= node.type.name !== 'hardBreak';
    return !hasContent;
  });
  return !hasContent;
}

const isEmpty = ({ childCount, firstChild }: DocumentNode) =>
  childCount === 1 && firstChild?.type.name === 'paragraph' && firstChild.childCount === 0;

/** Replaces the text and creates a new editor state, so that the undo history is empty. */
function openText({ view, state: { schema, plugins } }: Editor, text: string): void {
  const doc = markdownToDocument(schema, text);
  const selection = Selection.atEnd(doc);
  const storedMarks = getMarksSharedByBothSidesOfCursor(selection);
  view.updateState(EditorState.create({ doc, selection, storedMarks, plugins }));
}

function getCaretPlace({ $from, empty }: Selection): CaretPlace {
  const ancestors = Array.from({ length: $from.depth }, (_, depth) => $from.node(depth + 1));
  return {
    atStart: empty && $from.pos === Selection.atStart($from.doc).from,
    atEnd: empty && $from.pos === Selection.atEnd($from.doc).from,
    isInBlock: ancestors.some(({ type }) => STRUCTURES.includes(type.name)),
  };
}

type FieldProps = Omit<PromptFieldProps, 'ref' | 'defaultText'>;

const getStateAttributes = ({
  placeholder,
  disabled,
  canSubmit,
  sendBlocked,
}: Partial<FieldProps>) => ({
  'aria-placeholder': placeholder ?? '',
  'aria-disabled': String(disabled),
  'data-can-submit': String(canSubmit),
  'data-send-blocked': String(sendBlocked),
});

function editorProps(editor: Editor, latest: () => Partial<FieldProps>) {
  return {
    attributes({ doc }) {
      return {
        class: `u-prompt__textarea prompt-markdown-editor ${getTextDirectionClass(doc.textContent)}`,
        'aria-label': 'Message',
        'aria-multiline': 'true',
        ...getStateAttributes(latest()),
        ...(isEmpty(doc) && { 'data-empty': 'true' }),
      };
    },
    handleKeyDown(view, press) {
      if (view.composing || isComposingText(press)) return false;
      const isLineBreak = press.key === 'Enter' && press.shiftKey;
      if (isLineBreak && !press.metaKey && !press.ctrlKey && startNewLine(editor)) {
        press.preventDefault();
        return true;
      }
      latest().onKeyDown?.(press, getCaretPlace(view.state.selection));
      return press.defaultPrevented;
    },
    clipboardTextSerializer: (slice) => copy(editor, slice),
    handlePaste(_, event, slice) {
      // Does nothing if the composer has attached the pasted content as a file.
      if (event.defaultPrevented) return true;
      const text = event.clipboardData?.getData('text/plain');
      if (!text) return false;
      event.preventDefault();
      const isOwn = event.clipboardData?.getData('text/html').includes('data-pm-slice');
      pasteIntoPrompt(editor, text, isOwn ? slice : null);
      return true;
    },
    handleDrop(view, { dataTransfer, clientX, clientY }) {
      // Return true so that the editor ignores dropped files, which the composer handles.
      if (dataTransfer?.files.length) return true;
      const text = dataTransfer?.getData('text/plain');
      const dropPosition = view.posAtCoords({ left: clientX, top: clientY });
      if (view.dragging || !text || !dropPosition) return false;
      const { doc, tr } = view.state;
      view.dispatch(tr.setSelection(Selection.near(doc.resolve(dropPosition.pos))));
      pasteIntoPrompt(editor, text);
      view.focus();
      return true;
    },
  } satisfies EditorOptions['editorProps'];
}

/** The component instance in which the editor is currently mounted. */
interface Owner {
  latest(): FieldProps;
  text: TextChangeDebouncer;
}

/** Creates an editor that isn't shown yet. `assignTo` connects it to the component that shows it. */
function createEditor() {
  let owner: Owner | null = null;
  const editor = new Editor({
    extensions: promptEditorExtensions,
    injectCSS: false,
    enablePasteRules: false,
    onBeforeCreate({ editor }) {
      editor.setOptions({ editorProps: editorProps(editor, () => owner?.latest() ?? {}) });
    },
    onUpdate({ editor }) {
      owner?.latest().onBlankChange(isBlank(editor.state.doc));
      owner?.text.edited(() => documentToMarkdown(editor.getJSON()));
    },
    // Flushes pending changes, because the user may have clicked on a button that needs the latest text.
    onBlur: () => void owner?.text.read(),
  });
  // Creates the editor's `contentComponent` in advance. Otherwise, `EditorContent` would create it after the first
  // render and render again.
  Object.assign(editor, { contentComponent: createContentComponent() });
  return {
    editor,
    assignTo(next: Owner, text: string) {
      owner = next;
      editor.setEditable(!next.latest().disabled, false);
      openText(editor, text);
    },
  };
}

/** An editor that was created while the window was idle, so that the next chat opens faster. */
let spareEditor: ReturnType<typeof createEditor> | null = null;

function prepareSpare() {
  spareEditor ??= createEditor();
}

/** How long an editor is kept if React never mounts its component. */
const LONGEST_DRAWING_MS = 60_000;

/**
 * Returns an editor that exists as long as the component. Doesn't use the library's own hook, because it would destroy
 * an editor that isn't mounted quickly, for example when the window is busy.
 */
function useOwnEditor(owner: Owner, text: string): Editor {
  const isShown = useRef(false);
  const [{ editor, destroyUnlessShown }] = useState(() => {
    // Uses the editor that was created in advance, because creating one takes long.
    const { editor, assignTo } = spareEditor ?? createEditor();
    spareEditor = null;
    assignTo(owner, text);
    const destroyUnlessShown = () => {
      if (!isShown.current && !editor.isDestroyed) editor.destroy();
    };
    // React may discard this component before mounting it. In that case, destroys the editor after a delay, because no
    // cleanup function would run.
    setTimeout(destroyUnlessShown, LONGEST_DRAWING_MS);
    return { editor, destroyUnlessShown };
  });
  useEffect(() => {
    isShown.current = true;
    const stop = runWhenIdle(prepareSpare);
    return () => {
      stop();
      isShown.current = false;
      // Destroy the editor after a delay and only if it isn't shown by then, because React's strict mode remounts each
      // component.
      setTimeout(destroyUnlessShown);
    };
  }, [destroyUnlessShown]);
  return editor;
}

export function RichPromptEditor({
  ref,
  defaultText,
  autoFocus,
  ...props
}: PromptFieldProps & { autoFocus: boolean }) {
  const { placeholder, disabled, canSubmit, sendBlocked } = props;
  const latest = useLatest(props);
  const [text] = useState(() => createTextChangeDebouncer((written) => latest().onChange(written)));
  const editor = useOwnEditor({ latest, text }, defaultText);
  const container = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    container.current?.append(editor.view.dom);
    Object.assign(editor, { isEditorContentInitialized: true });
  }, [editor]);

  const stateKey = [placeholder, disabled, canSubmit, sendBlocked].join();
  const lastStateKey = useRef(stateKey);
  const wasTyping = useRef(false);
  useLayoutEffect(() => {
    if (lastStateKey.current === stateKey) return;
    lastStateKey.current = stateKey;
    if (disabled !== editor.isEditable) {
      // Updates only the attributes. Rendering the editor again would undo a cursor movement that the editor hasn't
      // handled yet.
      for (const [name, value] of Object.entries(getStateAttributes(latest()))) {
        editor.view.dom.setAttribute(name, value);
      }
      return;
    }
    if (disabled) wasTyping.current = editor.view.hasFocus();
    editor.setEditable(!disabled, false);
    // Restores the focus after the field was disabled for a moment, unless the user has focused something else.
    if (!disabled && wasTyping.current && document.activeElement === document.body) {
      editor.view.focus();
    }
  }, [editor, latest, stateKey, disabled]);

  useImperativeHandle(ref, () => {
    const replaced = (next: string) => {
      text.replaced(next);
      latest().onBlankChange(!next.trim());
    };
    return {
      focus() {
        editor.view.focus();
        // Makes the cursor visible, because the text may have been replaced by a longer one.
        editor.view.dispatch(editor.state.tr.scrollIntoView());
      },
      read: text.read,
      write(next, caret = 'end') {
        const { tr, schema, doc } = editor.state;
        tr.replaceWith(0, doc.content.size, markdownToDocument(schema, next).content);
        tr.setSelection(caret === 'start' ? Selection.atStart(tr.doc) : Selection.atEnd(tr.doc));
        tr.setStoredMarks(getMarksSharedByBothSidesOfCursor(tr.selection));
        tr.setMeta('preventUpdate', true);
        // Doesn't scroll if the new text is empty, because scrolling forces the browser to calculate the layout.
        editor.view.dispatch(next ? tr.scrollIntoView() : tr);
        replaced(next);
      },
      open(next) {
        openText(editor, next);
        replaced(next);
      },
    };
  }, [editor, latest, text]);

  useLayoutEffect(() => {
    text.replaced(defaultText);
    // Doesn't take the focus if the user has moved it elsewhere in the meantime.
    if (autoFocus && document.activeElement === document.body) editor.view.focus();
  }, [editor, text, defaultText, autoFocus]);

  useLayoutEffect(() => {
    const stop = onBeforePageUnload(text.read);
    return () => {
      stop();
      text.read();
    };
  }, [text]);

  // Removes the editor from the page before it is destroyed. Destroying it renders its whole text again, and the
  // browser would otherwise recalculate the layout.
  useLayoutEffect(() => () => document.createElement('div').append(editor.view.dom), [editor]);

  return (
    <div className="prompt-markdown" title={props.title} onPasteCapture={props.onPaste}>
      <EditorContent ref={container} editor={editor} />
    </div>
  );
}
