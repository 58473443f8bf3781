import { answerAside } from "../aside/runAside.ts";
import { replacePassage } from "./replacePassage.ts";

answerAside(replacePassage);
