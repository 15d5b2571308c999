const ID_FORMS = [
  /^(att|attachment)[_-][a-z0-9_-]{4,}$/i,
  /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i,
  /^[0-9a-f]{24,64}$/i,
];

/**
 * Returns whether a reference to a file is the file's ID, which must not be shown to the user. Older messages refer to
 * files by name.
 */
export const looksLikeAttachmentId = (reference: string): boolean =>
  ID_FORMS.some((form) => form.test(reference));
