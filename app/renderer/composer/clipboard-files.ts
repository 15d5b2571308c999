const LONG_TEXT_CHARS = 2000;

const isImage = ({ type }: { type: string }) => type.toLowerCase().startsWith('image/');

export function classifyClipboard(data: DataTransfer): { imageFiles: File[]; hasText: boolean } {
  const items = [...data.items];
  const images = items
    .filter((item) => item.kind === 'file' && isImage(item))
    .flatMap((item) => item.getAsFile() ?? []);
  return {
    imageFiles: images.length > 0 ? images : [...data.files].filter(isImage),
    hasText:
      items.some(({ kind }) => kind === 'string') ||
      data.types.some((type) => type.startsWith('text/')),
  };
}

/** Converts a long pasted text to a file. Returns null if the text is short enough for the prompt. */
export function pastedTextToFile(text: string): File | null {
  if (text.length < LONG_TEXT_CHARS || !text.trim()) return null;
  return new File([text], 'Pasted text.txt', { type: 'text/plain' });
}
