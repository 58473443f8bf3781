import { answerAside } from "../aside/runAside.ts";
import { readPassage } from "./readPassage.ts";

answerAside(readPassage);
