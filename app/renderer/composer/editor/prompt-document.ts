import type { JSONContent } from '@tiptap/core';
import type { Node as DocumentNode, Schema } from '@tiptap/pm/model';
import { promptEditorExtensions } from './prompt-editor-extensions';
import { createPromptMarkdown, linesOf } from './prompt-markdown';

const markdown = createPromptMarkdown(promptEditorExtensions);

export const textOf = (document: JSONContent): string => markdown.write(document);

export function documentOf(schema: Schema, text: string): DocumentNode {
  try {
    const document = schema.nodeFromJSON(markdown.read(text));
    document.check();
    return document;
  } catch {
    return schema.nodeFromJSON(linesOf(text));
  }
}
