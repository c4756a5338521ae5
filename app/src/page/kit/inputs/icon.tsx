/** Simple line pictures in a box of 24 by 24: a text is a path, three numbers a circle, five a rectangle. */
type Shape =
  | string
  | readonly [cx: number, cy: number, r: number]
  | readonly [x: number, y: number, w: number, h: number, round: number]

const CLOUD = 'M7 18.5a4.8 4.8 0 0 1-.5-9.5 6 6 0 0 1 11.6.8 4.4 4.4 0 0 1-.6 8.7z'

export const iconPaths = {
  minus: ['M5 12h14'],
  plus: ['M5 12h14M12 5v14'],
  chevronDown: ['M6 9l6 6 6-6'],
  chevronLeft: ['M15 6l-6 6 6 6'],
  chevronRight: ['M9 6l6 6-6 6'],
  undo: ['M8 5L4 9l4 4', 'M4 9h10.5a5.5 5.5 0 0 1 0 11H10'],
  arrowLeft: ['M19 12H5', 'M11 6l-6 6 6 6'],
  printer: ['M7 8V3h10v5', 'M7 17H4V8h16v9h-3', [7, 14, 10, 7, 0]],
  receipt: ['M6 3h12v18l-3-2-3 2-3-2-3 2z', 'M9.5 8h5M9.5 12h5'],
  drawer: [[3, 5, 18, 14, 1.5], 'M3 12h18', 'M10 15.5h4'],
  sort: ['M4 7h16M7 12h10M10 17h4'],
  calendar: [[4, 5, 16, 16, 2], 'M4 10h16M8 3v4M16 3v4'],
  lock: [[5, 11, 14, 10, 2], 'M8 11V8a4 4 0 0 1 8 0v3'],
  barcode: ['M4 6v12M8 6v12M11.5 6v12M15 6v12M20 6v12'],
  alert: ['M12 4L2.5 20h19z', 'M12 10v4M12 17v.01'],
  search: [[11, 11, 6.5], 'M20.5 20.5l-4.8-4.8'],
  close: ['M6 6l12 12M18 6L6 18'],
  check: ['M5 12.5l4.5 4.5L19 7.5'],
  cash: [[3, 6, 18, 12, 2], [12, 12, 2.5], 'M6.5 12h.01M17.5 12h.01'],
  momo: [[7, 3, 10, 18, 2], 'M11 17.5h2'],
  credit: [[3, 5, 18, 14, 2], 'M3 10h18M7 15h4'],
  plusMinus: ['M12 4v10M7 9h10M7 19h10'],
  split: ['M12 20v-6L6 7M12 14l6-7', 'M6 11V7h4M18 11V7h-4'],
  basket: ['M3.5 10h17L18.5 20h-13z', 'M8 10l3-6M16 10l-3-6'],
  calendarX: [[4, 5, 16, 16, 2], 'M4 10h16M8 3v4M16 3v4', 'M10 13.5l4 4M14 13.5l-4 4'],
  deleteLeft: ['M9 5h12v14H9l-6-7z', 'M12.5 9.5l5 5M17.5 9.5l-5 5'],
  switchUser: [[8, 8, 3.5], 'M2 20c0-3.5 2.5-6 6-6 1.6 0 3 .5 4 1.4', 'M14 8h7l-2.5-2.5M21 13h-7l2.5 2.5'],
  userPlus: [[9.5, 8, 4], 'M2.5 21c0-4 3-7 7-7s7 3 7 7', 'M19 6v6M16 9h6'],
  key: [[8, 16, 4], 'M11 13l9-9M16 8l3 3'],
  keyboard: [[2, 6, 20, 12, 2], 'M6 10h.01M10 10h.01M14 10h.01M18 10h.01M8 14h8'],
  pin: ['M8.5 3h7l-1 7 3 5h-11l3-5z', 'M12 15v6'],
  eyeOff: [
    'M3 3l18 18',
    'M10 6.2A10 10 0 0 1 12 6c6 0 9 6 9 6a15 15 0 0 1-2.4 3.2',
    'M6.3 7.7A15 15 0 0 0 3 12s3 6 9 6a9 9 0 0 0 4-.9',
  ],
  star: ['M12 3.5l2.7 5.4 6 .9-4.3 4.2 1 6L12 17.2 6.6 20l1-6-4.3-4.2 6-.9z'],
  arrowUp: ['M12 19V5', 'M6 11l6-6 6 6'],
  arrowDown: ['M12 5v14', 'M6 13l6 6 6-6'],
  pencil: ['M4 20l1-4.5L16 4.5l3.5 3.5L8.5 19z'],
  trash: ['M4 7h16', 'M6 7l1 14h10l1-14', 'M9 7V4h6v3'],
  grid: [
    [4, 4, 6, 6, 1],
    [14, 4, 6, 6, 1],
    [4, 14, 6, 6, 1],
    [14, 14, 6, 6, 1],
  ],
  user: [[12, 8, 4], 'M4.5 21c0-4 3.3-7 7.5-7s7.5 3 7.5 7'],
  prescription: ['M6 18V4h5a4 4 0 0 1 0 8H6', 'M10.5 12l8.5 9M19 13.5l-6.5 7.5'],
  pharmacistOff: [[9, 8, 3.5], 'M3 20c0-3.5 2.5-6 6-6 .8 0 1.5.1 2.1.3', 'M15 14l5 5M20 14l-5 5'],
  pharmacist: [[9, 8, 3.5], 'M3 20c0-3.5 2.5-6 6-6 .8 0 1.5.1 2.1.3', 'M17.5 13v7M14 16.5h7'],
  truck: ['M5 17H2V6h12v11H9', 'M14 10h4l4 4v3h-2', 'M14 17h2', [7, 17.5, 2], [18, 17.5, 2]],
  copy: [[9, 9, 12, 12, 2], 'M5 15H3V3h12v2'],
  message: ['M4 4h16v13h-9l-5 4v-4H4z'],
  clipboard: ['M9 5H5v16h14V5h-4', [9, 3, 6, 4, 1]],
  sheet: [[4, 3, 16, 18, 2], 'M4 9h16M4 15h16M10 9v12'],
  download: ['M12 3v12', 'M7 10l5 5 5-5', 'M4 20h16'],
  pc: [[3, 4, 18, 12, 2], 'M12 16v4M8 20h8'],
  cloudCheck: [CLOUD, 'M9 13.5l2 2 4-4'],
  wifi: ['M2.5 9.5a14 14 0 0 1 19 0', 'M5.7 13a9.5 9.5 0 0 1 12.6 0', 'M9 16.5a4.8 4.8 0 0 1 6 0', 'M12 20v.01'],
  history: ['M4 4v5h5', 'M4.5 9a8 8 0 1 1-.5 4', 'M12 8v4.5l3 2'],
  cloudUp: [CLOUD, 'M12 16v-5.5M9.5 12.5l2.5-2.5 2.5 2.5'],
} satisfies Record<string, readonly Shape[]>

export type IconName = keyof typeof iconPaths

const draw = (shape: Shape) => {
  if (typeof shape === 'string') return <path key={shape} d={shape} />
  const key = shape.join()
  if (shape.length === 3) return <circle key={key} cx={shape[0]} cy={shape[1]} r={shape[2]} />
  return <rect key={key} x={shape[0]} y={shape[1]} width={shape[2]} height={shape[3]} rx={shape[4]} />
}

/** Hidden from screen readers: it always stands beside a word, or in a control that has a name. */
export const Icon = ({ name, size = 18 }: { name: IconName; size?: number }) => {
  const shapes: readonly Shape[] = iconPaths[name]
  return (
    <svg className="icon" width={size} height={size} viewBox="0 0 24 24" aria-hidden="true" focusable="false">
      {shapes.map(draw)}
    </svg>
  )
}
