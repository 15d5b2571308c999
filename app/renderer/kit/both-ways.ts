import './both-ways.css';

/** Letters of Hebrew, Arabic and their neighbours. */
const FROM_THE_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** The class of a text whose paragraphs may run from the left and from the right. */
export const bothWays = (text: string) => (FROM_THE_RIGHT.test(text) ? 'runs-both-ways' : '');
