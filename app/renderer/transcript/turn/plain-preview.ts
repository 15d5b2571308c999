const LONGEST_PREVIEW = 600;

const REPLACED: readonly (readonly [RegExp, string])[] = [
  [/```[\s\S]*?```/g, ' code block '],
  [/`([^`]*)`/g, '$1'],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/[#>*_~-]/g, ' '],
  [/\s+/g, ' '],
];

/** The beginning of a document without its markdown. */
export function plainPreview(content: string): string {
  const plain = REPLACED.reduce((text, [mark, words]) => text.replace(mark, words), content).trim();
  return plain.length > LONGEST_PREVIEW ? `${plain.slice(0, LONGEST_PREVIEW).trimEnd()}...` : plain;
}

export function wordCount(content: string): number {
  const text = content.trim();
  return text ? text.split(/\s+/).length : 0;
}
