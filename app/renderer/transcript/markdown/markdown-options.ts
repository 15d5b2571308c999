import { type ComponentType, createContext, useContext } from 'react';

/** The settings that all pieces of a markdown text share. */
export interface MarkdownOptions {
  /** In a chat, plain links get short labels and icons. A document shows them as written. */
  variant: 'chat' | 'document';
  /** Whether the text is a prompt that a user has typed. Its spaces, line breaks and URLs are shown unchanged. */
  isTyped: boolean;
  /** Whether headings get IDs that links can refer to. */
  enableHeadingIds: boolean;
  /** Opens a markdown file of the project. */
  onOpenDocument?: (path: string, hash?: string) => void;
  onOpenFile?: (path: string, hash?: string) => void;
  /** The path of the shown document. Its relative links start from its folder. */
  documentBasePath?: string;
  projectPath?: string;
  /** Renders an image file that is stored in the project. If absent, such images are shown as links. */
  Picture?: ComponentType<{ path: string; alt: string }>;
  /** Whether more text may arrive. Diagrams are only rendered when the text is complete. */
  isGrowing: boolean;
}

/** True for the last part of an answer that is still being written. */
export const GrowingPieceContext = createContext(false);

const OptionsContext = createContext<MarkdownOptions | null>(null);
export const MarkdownOptionsProvider = OptionsContext.Provider;

export function useMarkdownOptions(): MarkdownOptions {
  const options = useContext(OptionsContext);
  if (!options) throw new Error('useMarkdownOptions must be used within a MarkdownContent');
  return options;
}
