/**
 * The numbered ways from one page to another: what the arriving page does, and what the leaving one does. Each word
 * stands for a class of the style sheet, with "pt-page-" in front.
 */
const PAIRS: [arriving: string, leaving: string][] = [
  ['moveFromRight', 'moveToLeft'],
  ['moveFromLeft', 'moveToRight'],
  ['moveFromBottom', 'moveToTop'],
  ['moveFromTop', 'moveToBottom'],
  ['moveFromRight ontop', 'fade'],
  ['moveFromLeft ontop', 'fade'],
  ['moveFromBottom ontop', 'fade'],
  ['moveFromTop ontop', 'fade'],
  ['moveFromRightFade', 'moveToLeftFade'],
  ['moveFromLeftFade', 'moveToRightFade'],
  ['moveFromBottomFade', 'moveToTopFade'],
  ['moveFromTopFade', 'moveToBottomFade'],
  ['moveFromRight', 'moveToLeftEasing ontop'],
  ['moveFromLeft', 'moveToRightEasing ontop'],
  ['moveFromBottom', 'moveToTopEasing ontop'],
  ['moveFromTop', 'moveToBottomEasing ontop'],
  ['moveFromRight ontop', 'scaleDown'],
  ['moveFromLeft ontop', 'scaleDown'],
  ['moveFromBottom ontop', 'scaleDown'],
  ['moveFromTop ontop', 'scaleDown'],
  ['scaleUpDown delay300', 'scaleDown'],
  ['scaleUp delay300', 'scaleDownUp'],
  ['scaleUp', 'moveToLeft ontop'],
  ['scaleUp', 'moveToRight ontop'],
  ['scaleUp', 'moveToTop ontop'],
  ['scaleUp', 'moveToBottom ontop'],
  ['scaleUpCenter delay400', 'scaleDownCenter'],
  ['moveFromRight delay200 ontop', 'rotateRightSideFirst'],
  ['moveFromLeft delay200 ontop', 'rotateLeftSideFirst'],
  ['moveFromTop delay200 ontop', 'rotateTopSideFirst'],
  ['moveFromBottom delay200 ontop', 'rotateBottomSideFirst'],
  ['flipInLeft delay500', 'flipOutRight'],
  ['flipInRight delay500', 'flipOutLeft'],
  ['flipInBottom delay500', 'flipOutTop'],
  ['flipInTop delay500', 'flipOutBottom'],
  ['scaleUp', 'rotateFall ontop'],
  ['rotateInNewspaper delay500', 'rotateOutNewspaper'],
  ['moveFromRight', 'rotatePushLeft'],
  ['moveFromLeft', 'rotatePushRight'],
  ['moveFromBottom', 'rotatePushTop'],
  ['moveFromTop', 'rotatePushBottom'],
  ['rotatePullRight delay180', 'rotatePushLeft'],
  ['rotatePullLeft delay180', 'rotatePushRight'],
  ['rotatePullBottom delay180', 'rotatePushTop'],
  ['rotatePullTop delay180', 'rotatePushBottom'],
  ['moveFromRightFade', 'rotateFoldLeft'],
  ['moveFromLeftFade', 'rotateFoldRight'],
  ['moveFromBottomFade', 'rotateFoldTop'],
  ['moveFromTopFade', 'rotateFoldBottom'],
  ['rotateUnfoldLeft', 'moveToRightFade'],
  ['rotateUnfoldRight', 'moveToLeftFade'],
  ['rotateUnfoldTop', 'moveToBottomFade'],
  ['rotateUnfoldBottom', 'moveToTopFade'],
  ['rotateRoomLeftIn', 'rotateRoomLeftOut ontop'],
  ['rotateRoomRightIn', 'rotateRoomRightOut ontop'],
  ['rotateRoomTopIn', 'rotateRoomTopOut ontop'],
  ['rotateRoomBottomIn', 'rotateRoomBottomOut ontop'],
  ['rotateCubeLeftIn', 'rotateCubeLeftOut ontop'],
  ['rotateCubeRightIn', 'rotateCubeRightOut ontop'],
  ['rotateCubeTopIn', 'rotateCubeTopOut ontop'],
  ['rotateCubeBottomIn', 'rotateCubeBottomOut ontop'],
  ['moveFromBottom', 'popOff delay700'],
  ['popOn', 'moveToBottom'],
  ['moveFromLeft', 'popOff delay700'],
  ['moveFromRight', 'popOff delay700'],
  ['popOn', 'moveToLeft'],
  ['popOn', 'moveToRight'],
  ['fadeIn', 'doNothing'],
  ['doNothing', 'fadeOut'],
];

/**
 * Splits at each single space and puts the prefix on every word: "moveFromRight ontop" gives
 * "pt-page-moveFromRight" and "pt-page-ontop". The words must stay separate entries, because run
 * spreads them into classList.add, which throws on a token that contains a space. Two spaces in a
 * row would yield a bare "pt-page-".
 */
const classesOf = (words: string) => words.split(' ').map((word) => `pt-page-${word}`);

/**
 * What run needs for one move. Both lists go on in the same step, so a page that should start
 * later gets its wait from a class such as "pt-page-delay300", not from a timer.
 */
export interface Animation {
  /**
   * Added together with "pt-page-current", and gone again when finish writes the saved classes
   * back.
   */
  arriving: string[];
  /**
   * For number 5 this is just "pt-page-fade", while the arriving page gets two classes.
   */
  leaving: string[];
}

/** The animation of that number, from 1; nothing for any other number. */
export function animationOf(number: number): Animation | undefined {
  // Number 1 reads index 0 and 69 reads the last pair. Index -1 for 0, index 69 for 70 and NaN
  // from unreadable text all find nothing, which goTo reports as a refusal. The position is the
  // number that callers and "data-animation" use, so a new pair belongs at the end; one put in
  // between would shift all numbers after it.
  const pair = PAIRS[number - 1];
  return pair && { arriving: classesOf(pair[0]), leaving: classesOf(pair[1]) };
}
