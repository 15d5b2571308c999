/*
 * Chooses the kind and icon of a path from its text alone, without looking at the disk. The lists
 * of extensions become a map once, when the module loads. fileKindFromPath looks up the extension
 * there, and its result is a key of fileKindIcons.
 */
import {
  File,
  FileCode,
  FileCog,
  FileSpreadsheet,
  FileText,
  Folder,
  Image,
  Palette,
} from 'lucide-react';
import type { IconGlyph } from '../kit';

const EXTENSIONS = {
  pdf: 'pdf',
  image: 'avif bmp gif ico jpeg jpg png svg webp',
  sheet: 'xls xlsx xlsm csv tsv numbers',
  markdown: 'md mdx markdown',
  style: 'css scss sass less styl',
  config: 'json yaml yml toml ini env conf config lock plist editorconfig',
  code: 'ts tsx js jsx mjs cjs py rs go rb java kt swift cpp c h hpp cs sh bash zsh fish ps1 html xml vue svelte astro sql graphql gql lua pl php',
};

export type FileKind = keyof typeof EXTENSIONS | 'folder' | 'file';

const kindByExtension = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension) => [extension, kind as FileKind]),
  ),
);

/** Returns the kind of a file by its extension. A name without a dot counts as a folder. */
export function fileKindFromPath(path: string): FileKind {
  const trimmed = path.trim();
  if (!trimmed) return 'file';
  const name = trimmed.slice(trimmed.lastIndexOf('/') + 1);
  const extension = name.slice(name.lastIndexOf('.') + 1).trim();
  // Both checks are needed: "notes." has an empty extension, while for "Makefile" lastIndexOf
  // returns -1, so that the slice from 0 yields the whole name as the extension.
  if (!extension || !name.includes('.')) return 'folder';
  return kindByExtension.get(extension.toLowerCase()) ?? 'file';
}

export const fileKindIcons: Record<FileKind, IconGlyph> = {
  pdf: FileText,
  image: Image,
  sheet: FileSpreadsheet,
  markdown: FileText,
  style: Palette,
  config: FileCog,
  code: FileCode,
  folder: Folder,
  file: File,
};
