interface Slide {
  title: string;
  description: string;
  /** What the picture says to those who don't see it. */
  picture: string;
}

export const SLIDES: readonly Slide[] = [
  {
    title: 'Посочи входа',
    description: 'Въведи адрес или използвай местоположението си. Премести картата, докато маркерът застане до входа.',
    picture: 'Маркерът за вземане сочи входа откъм улицата.',
  },
  {
    title: 'Избери накъде',
    description: 'Добави дестинация и прегледай маршрута. Когато си готов, натисни „Поръчай такси“.',
    picture: 'Кръгът за вземане и квадратът за дестинация са свързани по улиците.',
  },
  {
    title: 'Открий своята кола',
    description: 'Когато шофьорът приеме поръчката, виждаш къде е колата. Свери номера ѝ, преди да се качиш.',
    picture: 'Примерен автомобил на Острел такси с номер 252.',
  },
  {
    title: 'Виж крайната сума',
    description: 'В края на курса виждаш сумата по апарата. Можеш да отвориш пътуването отново от „Моите пътувания“.',
    picture: 'Обобщение на завършено пътуване с крайна сума по апарата.',
  },
];

/** The slide that shows the car. */
export const CAR = 2;

/** Which way a finger went across the picture: 1 for the next slide, -1 for the one before, 0 for neither. */
export function swipeDirection(x: number, y: number): -1 | 0 | 1 {
  if (Math.abs(x) < 45 || Math.abs(x) <= 1.5 * Math.abs(y)) return 0; // px
  return x < 0 ? 1 : -1;
}
