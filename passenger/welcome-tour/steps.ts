// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {ViewName} from '../welcome-scene/welcome-phase.ts';

interface TourStep {
  phase: ViewName;
  label: string;
  title: string;
  description: string;
}

/**
 * The order is that of the tour: tour.ts takes a step by its index and compares that index with
 * each tab's data-welcome-slide. The const assertion keeps a tuple type, so TOUR[0] is known to
 * exist and can serve as a fallback.
 */
export const TOUR = [
  {
    phase: 'intro',
    label: 'Заявка',
    title: 'Поръчай такси',
    description: 'Избери откъде да те вземем и накъде пътуваш.',
  },
  {
    phase: 'arrival',
    label: 'Пристигане',
    title: 'Виж кога пристига',
    description: 'Следи колата на картата. Провери номера, преди да се качиш.',
  },
  {
    phase: 'cabin',
    label: 'Качване',
    title: 'Настани се удобно',
    description: 'Виж номера на таксито и къде те чака шофьорът.',
  },
  {
    phase: 'journey',
    label: 'Пътуване',
    title: 'Следи пътуването',
    description: 'Виж маршрута и очаквания час на пристигане.',
  },
] as const satisfies readonly TourStep[];

const FORM = {phone: 'Вход с телефонен номер.', code: 'Потвърждаване на номера.'};
export type FormStep = keyof typeof FORM;

/**
 * Looks at own keys alone, so an inherited name such as 'toString' is not taken for a step.
 */
export const isFormStep = (name: string): name is FormStep => Object.hasOwn(FORM, name);

/** What the picture shows, for those who hear the page. */
export const spokenStep = ({label, description}: TourStep) => `Илюстрация: ${label}. ${description}`;
/**
 * FORM has a sentence for each FormStep, so the lookup needs no fallback.
 */
export const spokenForm = (step: FormStep) => `Илюстрация на автомобила. ${FORM[step]}`;
