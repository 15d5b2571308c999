const DATA_ADDRESS = /^data:(image\/(?:png|jpeg));base64,/;

/**
 * Converts an annotation's screenshot from a data URL to a file. Decodes it manually, because the Content Security
 * Policy forbids `fetch` for data URLs.
 */
export function createScreenshotFile(annotationId: string, dataUrl: string): File {
  const [header, type] = DATA_ADDRESS.exec(dataUrl) ?? [];
  if (!header || !type) throw new Error('The screenshot is not a PNG or JPEG image.');
  const bytes = Uint8Array.from(atob(dataUrl.slice(header.length)), (character) =>
    character.charCodeAt(0),
  );
  const ending = type === 'image/jpeg' ? 'jpg' : 'png';
  return new File([bytes], `browser-${annotationId}.${ending}`, { type });
}
