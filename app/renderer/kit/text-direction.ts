import './text-direction.css';

/** Matches letters of Hebrew, Arabic and related scripts. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** Returns the class for a text that contains right-to-left script, whose paragraphs may have different directions. */
export const getTextDirectionClass = (text: string) =>
  RIGHT_TO_LEFT.test(text) ? 'runs-both-ways' : '';
