/*
 * Converts between prompt markdown and editor documents, using the editor's own extensions. Text
 * that can't become a valid document is kept as plain text.
 */
import type { JSONContent } from '@tiptap/core';
import type { Node as DocumentNode, Schema } from '@tiptap/pm/model';
import { promptEditorExtensions } from './prompt-editor-extensions';
import { createPlainTextDocument, createPromptMarkdownConverter } from './prompt-markdown';

const markdown = createPromptMarkdownConverter(promptEditorExtensions);

export const documentToMarkdown = (document: JSONContent): string => markdown.write(document);

export function markdownToDocument(schema: Schema, text: string): DocumentNode {
  try {
    const document = schema.nodeFromJSON(markdown.read(text));
    // `nodeFromJSON` doesn't check whether nodes may contain their children; this throws if not.
    document.check();
    return document;
  } catch {
    return schema.nodeFromJSON(createPlainTextDocument(text));
  }
}
