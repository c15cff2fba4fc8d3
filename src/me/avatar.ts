/*
 * Draws a user's avatar and the group of buttons for choosing one. Both use the same table of
 * pictures, and the group draws its buttons through the function for a single avatar. Nothing is
 * stored here: a click passes the id to the caller, who must draw again with it to move the check
 * mark.
 */
import { html, type TemplateResult } from 'lit-html';
import type { UserProfile } from '../net';
import './avatar.css';

interface PresetAvatar {
  id: string;
  emoji: string;
  colour: string;
  name: string;
}

/** The pictures to choose from. The profile contains only the id. */
const AVATARS: readonly PresetAvatar[] = [
  { id: 'fox', emoji: '🦊', colour: '#f59e0b', name: '狐狸' },
  { id: 'cat', emoji: '🐱', colour: '#e0392b', name: '猫' },
  { id: 'panda', emoji: '🐼', colour: '#10b981', name: '熊猫' },
  { id: 'owl', emoji: '🦉', colour: '#8b5cf6', name: '猫头鹰' },
  { id: 'dolphin', emoji: '🐬', colour: '#06b6d4', name: '海豚' },
  { id: 'lion', emoji: '🦁', colour: '#ef4444', name: '狮子' },
  { id: 'rabbit', emoji: '🐰', colour: '#ec4899', name: '兔子' },
  { id: 'turtle', emoji: '🐢', colour: '#14b8a6', name: '乌龟' },
];

/** The pictures as a group of radio buttons. */
export const avatarChoice = (current: string | undefined, choose: (id: string) => void): TemplateResult =>
  html`<div class="kx-av-grid" role="radiogroup" aria-label="头像">
    ${AVATARS.map(({ id, name }) => html`<button
      type="button"
      role="radio"
      class="kx-av-pick"
      data-av=${id}
      aria-label=${name}
      aria-checked=${id === current}
      @click=${() => choose(id)}
    >
      ${avatar({ avatar: id }, '')}
    </button>`)}
  </div>`;

/** The chosen picture, else the first letter of the name. */
export function avatar(user: Pick<UserProfile, 'avatar'>, name: string): TemplateResult {
  // A missing id, or one that isn't in the table, finds nothing and leads to the letter.
  const preset = AVATARS.find(({ id }) => id === user.avatar);
  // Destructuring takes a whole code point, so an emoji at the start isn't cut in half. ' anna'
  // gives 'A'; an empty or blank name gives the default.
  const [letter = '我'] = name.trim();
  return preset
    ? html`<span class="avatar" style="background:${preset.colour}" aria-hidden="true">${preset.emoji}</span>`
    : html`<span class="avatar" aria-hidden="true">${letter.toUpperCase()}</span>`;
}
