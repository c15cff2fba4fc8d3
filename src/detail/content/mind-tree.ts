import type { MindNode, Recording } from '../../core';
import { asText, listOf } from '../../net';
import { todosOf } from './minutes';

// Lays out a mind map: a tree that grows to the right, three levels deep.

interface Level {
  font: number;
  /** Characters per line. A narrow character counts 0.56. */
  lineWidth: number;
  insetX: number;
  insetY: number;
  gap: number;
}

const LEVELS: readonly Level[] = [
  { font: 12, lineWidth: 8, insetX: 13, insetY: 9, gap: 0 },
  { font: 10.5, lineWidth: 10, insetX: 11, insetY: 7, gap: 10 },
  { font: 9.5, lineWidth: 13, insetX: 10, insetY: 6, gap: 8 },
];
const COLUMN_GAP = 34;
const MARGIN = 10;
const MIN_WIDTH = 36;
export const LINE_HEIGHT = 1.4;
const BRANCHES = ['#722ED1', '#fa541c', '#1677FF', '#e0392b', '#12a182', '#c98a12', '#5b6cff', '#eb2f96'];

export interface MindBox {
  label: string;
  level: number;
  lines: string[];
  font: number;
  colour: string;
  x: number;
  /** The vertical centre. */
  y: number;
  width: number;
  height: number;
  children: MindBox[];
}

interface Measured extends MindBox {
  /** The height of the box with all its descendants. */
  room: number;
  children: Measured[];
}

export interface MindDrawing {
  width: number;
  height: number;
  root: MindBox;
}

/** Translated labels by their originals. */
export interface Labels {
  [label: string]: string | undefined;
}

/** Undefined if the root has no text. */
export function drawMindMap(tree: MindNode | undefined, translated: Labels = {}): MindDrawing | undefined {
  const root = tree && measure(tree, translated, 0, '');
  if (!root) return undefined;
  const columns = columnsOf(root);
  place(root, MARGIN, columns);
  const last = columns.at(-1)!;
  return { width: Math.round(last.x + last.width + MARGIN), height: Math.round(root.room + 2 * MARGIN), root };
}

function measure(node: MindNode, translated: Labels, level: number, colour: string): Measured | undefined {
  const label = asText(node.label);
  // Anything but a text is no translation: a label may also have the name of something that every object has.
  const text = asText(translated[label]).trim() || label.trim();
  if (!text) return undefined;
  const { font, lineWidth, insetX, insetY } = LEVELS[level]!;
  const lines = wrap(text, lineWidth);
  const height = Math.round(lines.length * font * LINE_HEIGHT) + 2 * insetY;
  const below = LEVELS[level + 1] ? listOf(node.children, { texts: ['label'] }).filter((child) => child.label?.trim()) : [];
  const colourOf = (index: number) => (level === 0 ? BRANCHES[index % BRANCHES.length]! : colour);
  const boxes = below.map((child, index) => measure(child, translated, level + 1, colourOf(index))!);
  return {
    label: text,
    level,
    lines,
    font,
    colour,
    x: 0,
    y: 0,
    width: Math.max(MIN_WIDTH, Math.round(Math.max(...lines.map(widthOf)) * font) + 2 * insetX),
    height,
    children: boxes,
    room: Math.max(roomOf(boxes), height + 6),
  };
}

function roomOf(boxes: Measured[]): number {
  if (boxes.length === 0) return 0;
  return boxes.reduce((sum, { room }) => sum + room, 0) + (boxes.length - 1) * LEVELS[boxes[0]!.level]!.gap;
}

/** The width in CJK characters. Narrow characters count about half. */
function widthOf(text: string): number {
  return [...text].reduce((sum, character) => sum + (character.charCodeAt(0) > 0x2e7f ? 1 : 0.56), 0);
}

/**
 * Wraps text between CJK characters and between other words. Only a word that is longer than a line is split. No line
 * begins with a comma or a closing bracket.
 */
function wrap(text: string, limit: number): string[] {
  const lines = [''];
  const words = text.match(/([^\s\u2e80-\uffff]+|\s+|.)[，。、；：！？）》」』”]*/gsu) ?? [];
  const pieces = words.flatMap((word) => (widthOf(word) > limit ? [...word] : word));
  for (const piece of pieces) {
    const line = lines.at(-1)!;
    if (line && widthOf(line + piece.trimEnd()) > limit) lines.push(piece.trimStart());
    else lines[lines.length - 1] = line + piece;
  }
  return lines.map((line) => line.trimEnd()).filter(Boolean);
}

function columnsOf(root: Measured): { x: number; width: number }[] {
  const columns: { x: number; width: number }[] = [];
  for (let boxes = [root], x = MARGIN; boxes.length > 0; boxes = boxes.flatMap(({ children }) => children)) {
    const width = Math.max(...boxes.map((box) => box.width));
    columns.push({ x, width });
    x += width + COLUMN_GAP;
  }
  return columns;
}

function place(box: Measured, top: number, columns: { x: number }[]): void {
  box.x = columns[box.level]!.x;
  box.y = top + box.room / 2;
  if (box.children.length === 0) return;
  const gap = LEVELS[box.level + 1]!.gap;
  let next = top + (box.room - roomOf(box.children)) / 2;
  for (const child of box.children) {
    place(child, next, columns);
    next += child.room + gap;
  }
  box.y = (box.children[0]!.y + box.children.at(-1)!.y) / 2;
}

const leavesOf = (texts: string[]): MindNode[] => texts.filter((text) => text.trim()).slice(0, 6).map((label) => ({ label }));

/** A replacement for the service's mind map, built from the lists of the minutes. Undefined if these are empty. */
export function treeOfMinutes(record: Recording): MindNode | undefined {
  const { metadata = {}, title } = record;
  const branches: [string, string[]][] = [
    ['核心议题', record.topics ?? metadata.topics ?? []],
    ['关键决策', record.decisions ?? metadata.decisions ?? []],
    ['待办', todosOf(record).map((todo) => todo.title)],
    ['人物', record.people ?? metadata.people ?? []],
  ];
  const children = branches
    .map(([label, leaves]) => ({ label, children: leavesOf(leaves) }))
    .filter((branch) => branch.children.length > 0);
  return children.length ? { label: title || '本次录音', children } : undefined;
}
