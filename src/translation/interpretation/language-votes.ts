import { detectLanguage, fastLanguage, isTelling } from './detect-language';

/** The detected language of one recording, with its votes. */
export interface LanguageVotes {
  /** The length of the final text that has been counted. */
  last: number;
  /** The languages of the last sentences. */
  votes: string[];
  /** Empty until it is known. */
  src: string;
}

const KEPT_VOTES = 5;

/** Counts the text since the last call. Returns the language when it has changed. */
export function voteOn(found: LanguageVotes, finalText: string, partialText: string): string | undefined {
  const language = (found.src === '' && fastLanguage(partialText)) || languageOfFinals(found, finalText);
  if (!language || language === found.src) return undefined;
  found.src = language;
  // Another change needs new evidence.
  found.votes = [];
  return language;
}

function languageOfFinals(found: LanguageVotes, finalText: string): string {
  const sentences = finalText.slice(found.last).split(/[。．.!?！？\n]+/).filter((sentence) => sentence.replace(/\s/g, '').length >= 2);
  found.last = finalText.length;
  let telling = '';
  let voted = false;
  for (const sentence of sentences) {
    const language = detectLanguage(sentence);
    if (!language) continue;
    voted = true;
    found.votes.push(language);
    if (language !== 'en' && isTelling(sentence)) telling = language;
  }
  if (telling || !voted) return telling;
  found.votes = found.votes.slice(-KEPT_VOTES);
  const votesFor = (language: string) => found.votes.filter((vote) => vote === language).length;
  // With equal votes, the first language wins.
  const leader = found.votes.reduce((best, language) => (votesFor(language) > votesFor(best) ? language : best));
  return votesFor(leader) >= 2 ? leader : '';
}
